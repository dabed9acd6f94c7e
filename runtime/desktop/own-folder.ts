import { chmodSync, lstatSync, mkdirSync, readdirSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'

// The number of this user. Windows has none, and keeps other users out of a user's folders by itself.
const me = process.getuid?.()
const FOREIGN = '.of-another-user-'

/**
 * Makes a folder that only this user can enter, or closes the one that is there. What others put into it while it stood
 * open gets another name, so that nothing uses it.
 */
export function ownFolder(path: string, log: (...parts: unknown[]) => void): void {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  if (me === undefined) return
  const { uid, mode } = statSync(path)
  if (uid !== me) throw new Error(`${path} belongs to another user of this computer`)
  if (mode & 0o077) chmodSync(path, 0o700)

  for (const name of readdirSync(path)) {
    const found = lstatSync(join(path, name), { throwIfNoEntry: false })
    if (!found || found.uid === me || name.includes(FOREIGN)) continue
    const kept = `${name}${FOREIGN}${Date.now()}`
    renameSync(join(path, name), join(path, kept))
    log(`${join(path, name)} belongs to another user of this computer; it is not used, and kept as ${kept}`)
  }
}
