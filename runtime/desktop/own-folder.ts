import { chmodSync, lstatSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'

// Windows keeps other users out of a user's folders by itself, and has no such numbers.
const me = process.getuid?.()

/** Makes a folder that only this user can enter, or closes the one that is there. */
export function ownFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  if (me === undefined) return
  const { uid, mode } = statSync(path)
  if (uid !== me) throw new Error(`${path} belongs to another user of this computer`)
  if (mode & 0o077) chmodSync(path, 0o700)
}

/** Removes what others put into a folder while it stood open. */
export function removeForeign(folder: string): void {
  if (me === undefined) return
  for (const name of readdirSync(folder)) {
    const path = join(folder, name)
    const found = lstatSync(path, { throwIfNoEntry: false })
    if (found && found.uid !== me) rmSync(path, { recursive: true, force: true })
  }
}
