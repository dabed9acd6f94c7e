import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { isObject } from '#libs/values'
import type { Secrets } from '../types'

/** A place for the key that secrets are encrypted with. */
export interface KeyPlace {
  read(): Promise<string | null>
  write(value: string): Promise<void>
  /** Moves a key that can't be used out of the way. */
  setAside?(): void
}

export interface KeyFile extends KeyPlace {
  remove(): void
}

type Log = (...parts: unknown[]) => void

const KEY = 32
const NONCE = 12
const TAG = 16

/** The desktop's keyring; it may ask the operator to unlock it, and the first read waits for that. */
export async function keyring(service: string, account: string): Promise<KeyPlace> {
  const { AsyncEntry } = await import('@napi-rs/keyring')
  // Linux would otherwise settle for the kernel's keyring, which forgets everything when the machine restarts.
  const entry = new AsyncEntry(service, account, { linux: { store: 'secret-service' } })
  return {
    read: async () => (await entry.getPassword()) ?? null,
    write: (value) => entry.setPassword(value),
  }
}

/** A key in a file is only as safe as the operator's own files: `backend` says so. */
export const keyFile = (path: string): KeyFile => ({
  async read() {
    try {
      return readFileSync(path, 'utf8')
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code === 'ENOENT') return null
      // A folder in its place is no key either.
      if (code === 'EISDIR') return ''
      throw error
    }
  },
  async write(value) {
    mkdirSync(dirname(path), { recursive: true })
    // Flushed, as the secrets are that it encrypts: after a power failure they are worth nothing without it.
    writeFileSync(path, value, { mode: 0o600, flag: 'wx', flush: true })
  },
  setAside: () => renameSync(path, `${path}.damaged-${Date.now()}`),
  remove: () => rmSync(path, { force: true }),
})

/**
 * Encrypts with one key from the keyring, or from a file while there is no keyring. Each secret says which of the two
 * it needs: a keyring may come and go between two starts.
 */
export function createSecrets({
  ring,
  file,
  backend,
}: {
  ring: () => Promise<KeyPlace>
  file: KeyFile
  /** The name reported while the keyring is in use; only Linux has one. */
  backend: string | null
}) {
  const FROM_RING = 1
  const FROM_FILE = 2
  const keys = new Map<number, Buffer>()
  const current = () => (keys.has(FROM_RING) ? FROM_RING : FROM_FILE)
  let isRingLocked = false

  const keyIn = async (place: KeyPlace, create: boolean, log: Log) => {
    const kept = await place.read()
    const known = Buffer.from(kept ?? '', 'base64')
    if (known.length === KEY) return known
    if (kept !== null) {
      if (!place.setAside) throw new Error('the stored key is damaged')
      // Without a new key nothing could ever be kept again.
      log('the key for secrets is damaged: what it encrypted is lost, and a new one takes its place')
      place.setAside()
    }
    if (!create) return null
    const key = randomBytes(KEY)
    await place.write(key.toString('base64'))
    return key
  }

  const secrets: Secrets = {
    available: () => keys.has(current()),
    backend: () => (current() === FROM_RING ? backend : keys.has(FROM_FILE) ? 'basic_text' : null),
    encrypt(text) {
      const key = keys.get(current())
      if (!key) throw new Error('there is no key to encrypt with')
      const nonce = randomBytes(NONCE)
      const cipher = createCipheriv('aes-256-gcm', key, nonce)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return new Uint8Array(Buffer.concat([Buffer.of(current()), nonce, cipher.getAuthTag(), body]))
    },
    decrypt(bytes) {
      const key = keys.get(bytes[0] ?? 0)
      if (!key) throw new Error('the key of this secret is not there')
      const [tag, body] = [1 + NONCE, 1 + NONCE + TAG]
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(1, tag), { authTagLength: TAG })
      decipher.setAuthTag(bytes.subarray(tag, body))
      return decipher.update(bytes.subarray(body), undefined, 'utf8') + decipher.final('utf8')
    },
    isRingLocked: () => isRingLocked,
    isLocked: (bytes) => bytes[0] === FROM_RING && !keys.has(FROM_RING),
    outdated: (bytes) => bytes[0] === FROM_FILE && current() === FROM_RING,
    dropOldKey() {
      // A key that could not be read stays: secrets may still need it.
      if (current() === FROM_RING && keys.delete(FROM_FILE)) file.remove()
    },
  }
  return {
    secrets,
    async ready(log: Log): Promise<void> {
      const keep = async (from: number, load: () => Promise<Buffer | null>, failed: (error: unknown) => void) => {
        const key = await load().catch(failed)
        if (key) keys.set(from, key)
      }
      await keep(
        FROM_RING,
        async () => keyIn(await ring(), true, log),
        // Where there is no keyring at all, the code is another one.
        (error) => void (isRingLocked = isObject(error) && error.code === 'NoStorageAccess'),
      )
      await keep(
        FROM_FILE,
        () => keyIn(file, !keys.has(FROM_RING), log),
        (error) => log('no key for secrets:', error),
      )
    },
  }
}
