import { messageOf } from '#libs/values'
import { randomBytes } from 'node:crypto'
import { chmodSync, readFileSync } from 'node:fs'
import { replaceFile } from '../../lib/replace-file'
import type { Logger } from '../../lib/types'

const TOKEN_BYTES = 32
/** Only the file's owner may read it. */
const FILE_MODE = 0o600

export interface Credentials {
  /** The token, made at first use. Fails when a new one can't be stored. */
  token(): string
  rotate(): string
}

/** The token with which agents of other programs come in. It stands in a file of its own and is told to no page. */
export function createCredentials({
  tokenPath,
  log,
  platform = process.platform,
}: {
  tokenPath: string
  log: Logger
  platform?: NodeJS.Platform
}): Credentials {
  let held: string | null = null

  function create(): string {
    // Base64url needs no quotes in a header, in JSON and in a shell.
    const token = randomBytes(TOKEN_BYTES).toString('base64url')
    replaceFile(tokenPath, token, FILE_MODE)
    log.info('generated a new MCP bearer token')
    if (platform === 'win32')
      log.warn("on Windows the MCP token file relies on your user profile's permissions, not a file mode")
    return (held = token)
  }

  function stored(): string | null {
    let text: string
    try {
      text = readFileSync(tokenPath, 'utf8').trim()
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        log.warn('MCP token file unreadable, generating a new one:', messageOf(error))
      return null
    }
    if (!text) {
      log.warn('MCP token file was empty, generating a new one')
      return null
    }
    try {
      // An editor that wrote the file anew may have opened it to other users.
      chmodSync(tokenPath, FILE_MODE)
    } catch (error) {
      log.warn('could not restrict permissions on the MCP token file:', messageOf(error))
    }
    return text
  }

  return { token: () => (held ??= stored() ?? create()), rotate: create }
}
