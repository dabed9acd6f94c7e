import { renameSync, rmSync, writeFileSync } from 'node:fs'

/**
 * Writes the file beside its place and moves it there, so that nobody ever finds half of it or reads it under the
 * rights of the one before, and a link in its place is replaced, never followed.
 */
export function replaceFile(path: string, text: string, mode?: number): void {
  const beside = `${path}.tmp`
  // A file there was left behind by a killed write, or put there by somebody else.
  rmSync(beside, { force: true })
  try {
    writeFileSync(beside, text, { mode, flag: 'wx', flush: true })
    renameSync(beside, path)
  } catch (error) {
    rmSync(beside, { force: true })
    throw error
  }
}
