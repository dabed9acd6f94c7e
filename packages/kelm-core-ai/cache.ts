import { statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import MiniSearch, { type SearchResult } from 'minisearch'
import type { CacheRecord } from '#libs/records'
import { toCacheRecord } from '#libs/blueprint-cache-policy'
import { fieldsOf, type Blueprint, type Fields, type Row } from './cluster/blocks'
import { readJson, replaceFile } from './files'

/** What is remembered of a cached blueprint: reading thousands of them takes seconds. */
interface Digest {
  guid: string
  title: string
  category: string
  updated: number
  /** Addresses, functions and events by which it starts or is called. */
  calls: string
  storages: string
  /** Labels, names and short values. */
  words: string
  types: string[]
}

const AT_ONCE = 32
const INDEXED_AT_ONCE = 100
const SEARCHED = ['title', 'calls', 'storages', 'words'] as const
const BOOST = { title: 4, calls: 2, storages: 2 }
/** What a match in a field says about a blueprint. */
const REASONS: Record<(typeof SEARCHED)[number], string> = {
  title: 'its title',
  calls: 'what starts it or what it calls',
  storages: 'the storages it uses',
  words: 'texts in its blocks',
}

interface Found extends Pick<Digest, 'guid' | 'title' | 'category'> {
  why: string
}

/**
 * The cluster's blueprints on this disk, which the studio keeps fresh. The digests of all are kept in `indexPath`, so
 * that a new process answers at once, too.
 */
export function createCache({ dir, indexPath }: { dir?: string; indexPath?: string }) {
  const flows = dir && join(dir, 'flows')
  const digests = new Map<string, { stamp: string; digest: Digest }>()
  const index = new MiniSearch<Digest>({ idField: 'guid', fields: [...SEARCHED], storeFields: ['title', 'category'] })
  let loading: Promise<void> | null = null
  let listed = ''
  let refreshing: Promise<void> | null = null

  const pathOf = (guid: string) => (flows ? join(flows, `${guid}.json`) : null)

  function keep(guid: string, entry: { stamp: string; digest: Digest }): void {
    if (digests.has(guid)) index.discard(guid)
    digests.set(guid, entry)
    index.add(entry.digest)
  }

  async function load(): Promise<void> {
    const stored = indexPath ? await readJson<Record<string, { stamp: string; digest: Digest }>>(indexPath) : null
    for (const [i, [guid, entry]] of Object.entries(stored ?? {}).entries()) {
      if (entry?.digest?.guid === guid) keep(guid, entry)
      // Thousands take most of a second, in which others want answers.
      if (i % INDEXED_AT_ONCE === 0) await new Promise(setImmediate)
    }
  }

  /** Reads the blueprints that have changed on the disk since the last time, and answers how many. */
  async function readNews(guids: readonly string[]): Promise<number> {
    await (loading ??= load())
    const news = guids
      .map((guid) => ({ guid, stamp: stampOf(pathOf(guid)!) }))
      .filter(({ guid, stamp }) => stamp && digests.get(guid)?.stamp !== stamp)
    for (let i = 0; i < news.length; i += AT_ONCE) {
      await Promise.all(
        news.slice(i, i + AT_ONCE).map(async ({ guid, stamp }) => {
          const record = await readJson<CacheRecord>(pathOf(guid)!)
          // A record is found by the name of its file, whatever guid stands in it.
          if (Array.isArray(record?.actions)) keep(guid, { stamp, digest: digestOf({ ...record, guid }) })
        }),
      )
    }
    return news.length
  }

  async function refresh(): Promise<void> {
    if (!flows) return
    // Each write moves a file into the folder, which changes the folder's time. A clock has ticks, so a folder that
    // changed just now is looked through again the next time.
    const { mtimeMs = 0 } = statSync(flows, { throwIfNoEntry: false }) ?? {}
    const now = Date.now() - mtimeMs > 1000 ? String(mtimeMs) : ''
    if (now && now === listed) return
    listed = now
    const names = await readdir(flows).catch(() => [])
    const guids = new Set(names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -'.json'.length)))
    const news = await readNews([...guids])
    const gone = [...digests.keys()].filter((guid) => !guids.has(guid))
    for (const guid of gone) {
      digests.delete(guid)
      index.discard(guid)
    }
    if (indexPath && gone.length + news > 0) {
      await replaceFile(indexPath, JSON.stringify(Object.fromEntries(digests))).catch(() => {})
    }
  }

  /** Brings the digests of all blueprints up to date, with one reader at a time. */
  const current = () => (refreshing ??= refresh().finally(() => (refreshing = null)))

  return {
    /** Reads what a first search would wait for. */
    prepare: (): void => void current().catch(() => {}),
    async search(query: string, { category, limit }: { category?: string; limit: number }): Promise<Found[]> {
      await current()
      const found = index.search(query, {
        prefix: true,
        fuzzy: (word: string) => word.length > 4 && 0.2,
        boost: BOOST,
        filter: (result: SearchResult) => !category || result.category === category,
      })
      return found.slice(0, limit).map(({ id, title, category, match }) => ({
        guid: id,
        title,
        category,
        why: reasonOf(match),
      }))
    },
    /** The digests of these blueprints, else of all. */
    async digests(guids?: readonly string[]): Promise<Map<string, Digest>> {
      if (!guids) await current()
      else if (flows) await readNews(guids)
      const all = guids ? guids.flatMap((guid) => digests.get(guid) ?? []) : [...digests.values()]
      return new Map(all.map(({ digest }) => [digest.guid, digest]))
    },
    async get(guid: string): Promise<CacheRecord | null> {
      const path = pathOf(guid)
      const record = path ? await readJson<CacheRecord>(path) : null
      return Array.isArray(record?.actions) ? record : null
    },
    /** Writes a blueprint as it is on the cluster now. The studio's next pass puts right what could not be written. */
    async put(record: Blueprint, rows: Row[]): Promise<void> {
      const path = pathOf(record._meta.guid)
      if (path && rows.length > 0) await replaceFile(path, JSON.stringify(toCacheRecord(record, rows))).catch(() => {})
    },
  }
}

export type Cache = ReturnType<typeof createCache>

function stampOf(path: string): string {
  const file = statSync(path, { throwIfNoEntry: false })
  return file ? `${file.ino} ${file.mtimeMs} ${file.size}` : ''
}

function digestOf({ guid, title, category, updated, actions }: CacheRecord): Digest {
  const blocks = (actions as Row[]).filter((row) => typeof row === 'object' && row !== null).map(fieldsOf)
  const texts = (pick: (block: Fields) => unknown[]) => [
    ...new Set(blocks.flatMap(pick).filter((value): value is string => typeof value === 'string' && value !== '')),
  ]
  const words = texts(({ label, name, value }) => [label, name, value]).map((text) => text.slice(0, 100))
  return {
    guid,
    title: String(title ?? ''),
    category: String(category ?? ''),
    updated,
    calls: texts(({ event, function: called }) => [event, (called as { event?: string } | null)?.event]).join(' '),
    storages: texts(({ storages }) => (Array.isArray(storages) ? storages : [])).join(' '),
    words: [
      ...new Set(
        words
          .join(' ')
          .toLowerCase()
          .split(/[^\p{L}\p{N}]+/u),
      ),
    ]
      .slice(0, 200)
      .join(' '),
    types: texts(({ type }) => [type]),
  }
}

function reasonOf(match: SearchResult['match']): string {
  const words = (field: string) => Object.keys(match).filter((word) => match[word]!.includes(field))
  return SEARCHED.filter((field) => words(field).length > 0)
    .map((field) => `${REASONS[field]}: ${words(field).slice(0, 5).join(', ')}`)
    .join('; ')
}
