import { constants } from 'node:fs'
import { lstat, mkdir, open, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname } from 'node:path'

// Numbers go on from run to run: what a killed write left behind is older than the run that finds it.
let writes = Date.now()

/**
 * Writes a file beside its place and moves it there: nobody ever reads half of it, and a link in its place is replaced,
 * never followed.
 */
export async function replaceFile(path: string, content: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const beside = `${path}.tmp.${process.pid}.${++writes}`
  try {
    await writeFile(beside, content, { mode: 0o600, flag: 'wx' })
    await rename(beside, path)
  } catch (error) {
    await rm(beside, { force: true }).catch(() => {})
    throw error
  }
}

/** The text of a file, null when there is none. A link is no file. */
export async function readPlainFile(path: string): Promise<string | null> {
  try {
    // Not every system can refuse a link while it opens a file.
    if ((await lstat(path)).isSymbolicLink()) throw new Error(`${basename(path)} is a link, not a file.`)
    const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
    try {
      return await file.readFile('utf8')
    } finally {
      await file.close()
    }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

/** What a JSON file holds; one that is missing or damaged holds nothing. */
export async function readJson<T>(path: string): Promise<T | null> {
  try {
    return JSON.parse((await readPlainFile(path)) ?? 'null') as T | null
  } catch {
    return null
  }
}
