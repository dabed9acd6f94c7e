import type { CacheRecord, CacheStats, CacheSummary } from '#libs/records'
import { fieldsOf, isObject, messageOf } from '#libs/values'
import * as disk from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createTurns } from '../../lib/turns'
import type { Logger } from '../../lib/types'
import { cacheDirFor, flowPathFor } from './cache-paths'

const SUMMARY_FIELDS = ['guid', 'title', 'category', 'updated'] as const
const FLOW_FIELDS = [...SUMMARY_FIELDS, 'actions'] as const
// A session handed over in place of a blueprint must never reach the disk in the clear. The blocks are not searched:
// their settings may hold the operator's own keys.
const FORBIDDEN_FIELDS = ['access_token', 'token', 'password', 'secret']
/** Thousands of files at once would run out of file handles, and every one too many would look unreadable. */
const FILES_AT_ONCE = 32

/** The file of a write that isn't finished, with the write's number. */
const UNFINISHED = /\.json\.tmp\.\d+\.(\d+)$/

export interface CacheEntry {
  guid: string
  bytes: number
  /** In milliseconds; 0: never. */
  lastOpened: number
}

/** `lastSync` is the time of the newest block a complete sync saw, in seconds; `lastSyncAt` when, in milliseconds. */
interface CacheMeta {
  lastSync: number
  count: number
  lastSyncAt: number
}

export type CacheFiles = Pick<typeof disk, 'mkdir' | 'readFile' | 'readdir' | 'rename' | 'rm' | 'stat' | 'writeFile'>

/** The blueprints of each cluster on disk. Agent processes read the same files, so their form is a contract. */
export type BlueprintCache = ReturnType<typeof createBlueprintCache>

export function createBlueprintCache(options: {
  userDataPath: string
  log: Pick<Logger, 'warn' | 'error'>
  now?: () => number
  files?: CacheFiles
}) {
  const { userDataPath, log, now = Date.now, files = disk } = options
  const inTurn = createTurns()
  const summaries = new Map<string, { stamp: string; summary: CacheSummary }>()
  // Writes are numbered on from run to run, since the next process can have the same id.
  const begun = Date.now()
  let writes = begun

  const dirOf = (host: string): string | null => cacheDirFor(userDataPath, host)
  const metaPath = (dir: string): string => join(dir, 'meta.json')
  const openedPath = (dir: string): string => join(dir, 'opened.json')
  const ownerPath = (dir: string): string => join(dir, 'owner.json')

  /** Readers see the old or the new document, never a part of one. */
  async function writeJson(path: string, value: unknown): Promise<void> {
    const beside = `${path}.tmp.${process.pid}.${++writes}`
    await files.mkdir(dirname(path), { recursive: true })
    try {
      await files.writeFile(beside, JSON.stringify(value), { mode: 0o600 })
      await files.rename(beside, path)
    } catch (error) {
      await files.rm(beside, { force: true }).catch(() => {})
      throw error
    }
  }

  /** The content of a file; null for a bad one. That costs one blueprint, never the cluster. */
  async function readJson(path: string): Promise<unknown> {
    let text: string
    try {
      text = await files.readFile(path, 'utf8')
    } catch (error) {
      if (!isMissing(error)) log.warn('cache file unreadable:', messageOf(error))
      return null
    }
    try {
      return JSON.parse(text)
    } catch (error) {
      log.warn('cache file is not valid JSON, ignoring:', path, messageOf(error))
      return null
    }
  }

  async function guidsIn(dir: string): Promise<string[]> {
    try {
      const names = await files.readdir(join(dir, 'flows'))
      return names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -'.json'.length))
    } catch (error) {
      if (!isMissing(error)) log.warn('cache directory unreadable:', messageOf(error))
      return []
    }
  }

  const sizesOf = (dir: string, guids: string[]): Promise<number[]> =>
    mapSome(guids, (guid) =>
      files.stat(join(dir, 'flows', `${guid}.json`)).then(
        (file) => file.size,
        () => 0,
      ),
    )

  const stampOf = (path: string): Promise<string | null> =>
    files.stat(path).then(
      ({ ino, mtimeMs, size }) => `${ino} ${mtimeMs} ${size}`,
      () => null,
    )

  /** Reads a record only when its file has changed: a list is asked for often, and the blocks weigh megabytes. */
  async function summaryOf(path: string): Promise<CacheSummary | null> {
    const stamp = await stampOf(path)
    const known = summaries.get(path)
    if (known && known.stamp === stamp) return { ...known.summary }
    const record = stamp === null ? null : await readJson(path)
    if (stamp === null || !isObject(record)) return null
    const summary = pick(record, SUMMARY_FIELDS) as unknown as CacheSummary
    summaries.set(path, { stamp, summary })
    return { ...summary }
  }

  async function readOpened(dir: string): Promise<Map<string, unknown>> {
    const opened = await readJson(openedPath(dir))
    return new Map(isObject(opened) ? Object.entries(opened) : [])
  }

  const writeMeta = async (dir: string, mark: Omit<CacheMeta, 'count'>): Promise<void> => {
    const { length: count } = await guidsIn(dir)
    await writeJson(metaPath(dir), { lastSync: mark.lastSync, count, lastSyncAt: mark.lastSyncAt } satisfies CacheMeta)
  }

  const refreshMetaIn = (dir: string): Promise<void> =>
    inTurn(async () => {
      const meta = await readJson(metaPath(dir))
      const { lastSync, lastSyncAt } = fieldsOf(meta)
      await writeMeta(dir, { lastSync: markOf(lastSync), lastSyncAt: markOf(lastSyncAt) })
    }, metaPath(dir))

  return {
    /** Removes the files of writes in which an earlier run was killed; for the start, when nobody else writes. */
    async clearKilledWrites(): Promise<void> {
      const namesIn = (dir: string): Promise<string[]> => files.readdir(dir).catch(() => [])
      for (const host of await namesIn(join(userDataPath, 'clusters'))) {
        const dir = dirOf(host)
        for (const place of dir ? [dir, join(dir, 'flows')] : []) {
          const killed = (await namesIn(place)).filter((name) => Number(UNFINISHED.exec(name)?.[1]) <= begun)
          for (const name of killed) await files.rm(join(place, name), { force: true }).catch(() => {})
        }
      }
    },

    /**
     * `skipMeta`: for many writes in a row, with one `refreshMeta` or `setLastSync` after the last. `over`: the stamp
     * of the copy that may be replaced; one that was written since is newer, and stays.
     */
    async put(
      host: string,
      record: unknown,
      { skipMeta = false, over }: { skipMeta?: boolean; over?: string | null } = {},
    ): Promise<boolean> {
      const dir = dirOf(host)
      if (!dir || !isObject(record)) return false
      const path = flowPathFor(dir, record.guid)
      if (!path) return false
      const forbidden = FORBIDDEN_FIELDS.find((field) => Object.hasOwn(record, field))
      if (forbidden) {
        log.error('refusing to cache a flow carrying a', forbidden, 'field')
        return false
      }
      try {
        await inTurn(async () => {
          if (over === undefined || over === (await stampOf(path))) await writeJson(path, pick(record, FLOW_FIELDS))
        }, path)
        if (!skipMeta) await refreshMetaIn(dir)
        return true
      } catch (error) {
        log.error('could not cache blueprint', record.guid, messageOf(error))
        return false
      }
    },

    /** The copy as its file holds it: callers test the shape. */
    async get(host: string, guid: string): Promise<CacheRecord | null> {
      const dir = dirOf(host)
      const path = dir && flowPathFor(dir, guid)
      return path ? ((await readJson(path)) as CacheRecord | null) : null
    },

    /** A mark of the copy that changes with each write; null: there is no copy. */
    async stampOf(host: string, guid: string): Promise<string | null> {
      const dir = dirOf(host)
      const path = dir && flowPathFor(dir, guid)
      return path ? stampOf(path) : null
    },

    async list(host: string): Promise<CacheSummary[]> {
      const dir = dirOf(host)
      if (!dir) return []
      const listed = await mapSome(await guidsIn(dir), (guid) => summaryOf(join(dir, 'flows', `${guid}.json`)))
      return listed.filter((summary) => summary !== null)
    },

    async remove(host: string, guid: string): Promise<boolean> {
      const dir = dirOf(host)
      const path = dir && flowPathFor(dir, guid)
      if (!dir || !path) return false
      try {
        await files.rm(path, { force: true })
        await refreshMetaIn(dir)
        return true
      } catch (error) {
        log.warn('could not remove cached blueprint:', messageOf(error))
        return false
      }
    },

    /**
     * Takes the copies over for this user: what somebody else could read, and opened, is removed. With the `guid`, as
     * soon as it is known, also what the same name had on another cluster at this address. Answers whether there was
     * somebody else.
     */
    async claim(host: string, username: string, guid: string | null = null): Promise<boolean> {
      const dir = dirOf(host)
      if (!dir || !username) return false
      try {
        return await inTurn(async () => {
          const owner = await readJson(ownerPath(dir))
          const { username: name, guid: known } = fieldsOf(owner)
          const isOwn = name === username && (!guid || !known || known === guid)
          const isAnothers = owner !== null && !isOwn
          if (isAnothers) await files.rm(dir, { recursive: true, force: true })
          if (!isOwn || guid) await writeJson(ownerPath(dir), { username, guid })
          return isAnothers
        }, ownerPath(dir))
      } catch (error) {
        log.error('could not clear the copies of another user:', messageOf(error))
        return false
      }
    },

    async purge(host: string): Promise<boolean> {
      const dir = dirOf(host)
      if (!dir) return false
      try {
        await files.rm(dir, { recursive: true, force: true })
        return true
      } catch (error) {
        log.warn('could not purge cache:', messageOf(error))
        return false
      }
    },

    async stats(host: string): Promise<CacheStats> {
      const dir = dirOf(host)
      const sizes = dir ? await sizesOf(dir, await guidsIn(dir)) : []
      return { count: sizes.length, bytes: sizes.reduce((sum, size) => sum + size, 0) }
    },

    /** Records that a blueprint was opened, now. */
    async touch(host: string, guid: string): Promise<boolean> {
      const dir = dirOf(host)
      if (!dir) return false
      try {
        await inTurn(async () => {
          const opened = await readOpened(dir)
          await writeJson(openedPath(dir), Object.fromEntries(opened.set(guid, now())))
        }, openedPath(dir))
        return true
      } catch (error) {
        log.warn('could not record open time:', messageOf(error))
        return false
      }
    },

    async entries(host: string): Promise<CacheEntry[]> {
      const dir = dirOf(host)
      if (!dir) return []
      const guids = await guidsIn(dir)
      const [opened, sizes] = await Promise.all([readOpened(dir), sizesOf(dir, guids)])
      return guids.map((guid, i) => ({ guid, bytes: sizes[i]!, lastOpened: markOf(opened.get(guid)) }))
    },

    async getLastSync(host: string): Promise<number> {
      const dir = dirOf(host)
      const meta = dir && (await readJson(metaPath(dir)))
      return isObject(meta) ? markOf(meta.lastSync) : 0
    },

    async setLastSync(host: string, seconds: number): Promise<boolean> {
      const dir = dirOf(host)
      if (!dir) return false
      try {
        await inTurn(() => writeMeta(dir, { lastSync: seconds, lastSyncAt: now() }), metaPath(dir))
        return true
      } catch (error) {
        log.warn('could not write lastSync:', messageOf(error))
        return false
      }
    },

    /** Fails when the file can't be written. */
    async refreshMeta(host: string): Promise<true> {
      const dir = dirOf(host)
      if (dir) await refreshMetaIn(dir)
      return true
    },
  }
}

const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === 'ENOENT'

const markOf = (value: unknown): number => (typeof value === 'number' && value >= 0 ? value : 0)

const pick = (from: Record<string, unknown>, fields: readonly string[]): Record<string, unknown> =>
  Object.fromEntries(fields.filter((field) => Object.hasOwn(from, field)).map((field) => [field, from[field]]))

async function mapSome<T, R>(items: readonly T[], task: (item: T) => Promise<R>): Promise<R[]> {
  const results: R[] = []
  const queue = items.entries()
  const worker = async (): Promise<void> => {
    for (const [i, item] of queue) results[i] = await task(item)
  }
  await Promise.all(Array.from({ length: Math.min(FILES_AT_ONCE, items.length) }, worker))
  return results
}
