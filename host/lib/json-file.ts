import { messageOf } from '#libs/values'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import type { Logger } from './types'

/** The file operations of a small store; all of them throw on failure. */
export interface JsonFiles {
  read(path: string): string
  write(path: string, text: string): void
  /** Writes over the beginning of the file. Where the old text is longer, its end stays. */
  overwrite(path: string, text: string): void
  rename(from: string, to: string): void
}

export interface JsonFileOptions<T> {
  path: string
  /** The store's name in log lines, as "vault". */
  what: string
  log: Logger
  isValid(value: unknown): value is T
  notJson?: string
  badShape?: string
  files?: JsonFiles
}

export interface JsonFile<T> {
  /** The document, or null: there is none, or none that can be used. */
  read(): T | null
  /** Never throws; false: the old document still stands. */
  write(value: T): boolean
  /**
   * Writes the document over the old one, for what must go although the disk is full. Never throws; false: it is longer
   * than the old one, or can't be written. Only a power failure in this very moment could leave half of it.
   */
  writeInPlace(value: T): boolean
}

const disk: JsonFiles = {
  read: (path) => readFileSync(path, 'utf8'),
  write(path, text) {
    mkdirSync(dirname(path), { recursive: true })
    // Flushed, or a power failure could leave the new name on an empty file.
    writeFileSync(path, text, { mode: 0o600, flush: true })
  },
  overwrite: (path, text) => writeFileSync(path, text, { flag: 'r+', flush: true }),
  rename: renameSync,
}

/**
 * A small document that is read afresh at every call and replaced whole. A file that can't be used stays where it is,
 * since the next read may succeed; only a write moves it aside, under a name of its own.
 */
export function createJsonFile<T>(options: JsonFileOptions<T>): JsonFile<T> {
  const { path, what, log, isValid, files = disk } = options
  const { notJson = 'is not valid JSON', badShape = 'has an unexpected shape' } = options
  let problem: string | null = null

  const unusable = (words: string): null => {
    if (words !== problem) log.warn(words)
    problem = words
    return null
  }

  return {
    read() {
      let text: string
      try {
        text = files.read(path)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
          return unusable(`${what} unreadable, treating as empty: ${messageOf(error)}`)
        }
        problem = null
        return null
      }
      let value: unknown
      try {
        value = JSON.parse(text)
      } catch (error) {
        return unusable(`${what} ${notJson}, treating as empty: ${messageOf(error)}`)
      }
      if (!isValid(value)) return unusable(`${what} ${badShape}, treating as empty`)
      problem = null
      return value
    },

    write(value) {
      try {
        const beside = `${path}.tmp`
        files.write(beside, JSON.stringify(value))
        if (problem !== null) {
          const kept = `${path}.unreadable-${Date.now()}`
          files.rename(path, kept)
          problem = null
          log.warn(`${what}: the unusable file is kept as`, basename(kept))
        }
        files.rename(beside, path)
        return true
      } catch (error) {
        log.error(`${what} could not be written:`, messageOf(error))
        return false
      }
    },

    writeInPlace(value) {
      try {
        const text = JSON.stringify(value)
        const left = Buffer.byteLength(files.read(path)) - Buffer.byteLength(text)
        if (left < 0) return false
        // A file doesn't get shorter in place. Blanks fill it up, which JSON allows after a document.
        files.overwrite(path, text + ' '.repeat(left))
        return true
      } catch (error) {
        log.error(`${what} could not be written in place:`, messageOf(error))
        return false
      }
    },
  }
}
