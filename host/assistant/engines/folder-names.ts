import { realpathSync } from 'node:fs'

/** A folder by the name that it was given and by its real one, where they differ: a program may report either. */
export function namesOf(folder: string): string[] {
  try {
    return [...new Set([folder, realpathSync(folder)])]
  } catch {
    return [folder]
  }
}
