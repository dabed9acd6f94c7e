// The cluster's data, in memory.
//
//   const store = createStore({ seed: 'halden-moss' })
//   const settings = store.collection<Setting>('system_key_value', { revisions: true })
//   settings.seed({ label: 'shop.currency', value: 'EUR' }, { created: store.ago(3 * DAY) })   same guid at every start
//   settings.search({ term: { label: 'shop.currency' } })                                      [record]
//   const { _meta } = settings.create({ label: 'shop.country', value: 'NL' })
//   settings.update(_meta.guid, [{ type: 'set.field', key: 'value', value: 'BE' }], { by: personOf(user) })
//   settings.replace(_meta.guid, { label: 'shop.country', value: 'DE' })
//   settings.remove(_meta.guid)
//   store.load(JSON.parse(JSON.stringify(store.snapshot())))
//
// Records are values: a write puts a new record in the place of the old one; never change one that you were given.

import { createHash, randomUUID } from 'node:crypto'
import { ApiError } from './errors'
import { search } from './search'
import { applyMutations } from './store/mutations'
import { createRandom, type Random } from './store/random'
import { revisionOf, type Revision } from './store/revisions'

export const MINUTE = 60
export const HOUR = 60 * MINUTE
export const DAY = 24 * HOUR

export interface Meta {
  guid: string
  /** Times in unix seconds; `removed` is 0 for a living record. */
  created: number
  updated: number
  removed: number
  /** From when on the cluster may clear the record away. */
  expiry?: number
  /** New at every write. */
  update_hash: string
  entity: number
  storage: string
}

export type Fields = Record<string, unknown>
export type Stored<T extends object = Fields> = Readonly<T> & { readonly _meta: Readonly<Meta> }

export interface CollectionOptions<T extends object> {
  /** Keeps who changed what; see `revisions`. */
  revisions?: boolean
  /** Fields of this record whose values a revision may not show. */
  secrets?: (record: T) => readonly string[]
  /** `remove` marks a record in place of dropping it. */
  marksRemoved?: boolean
}

export interface WriteOptions {
  /** Who a revision names. */
  by?: unknown
  /** The second of removal, 0 to bring a record back; left out, it stays. */
  removed?: number
}

export interface Collection<T extends object = Fields> {
  readonly name: string
  /** All records in order of creation, the ones marked as removed included. */
  all(): readonly Stored<T>[]
  find(guid: string): Stored<T> | undefined
  /** As `find`; an unknown guid is refused with DOCUMENT_NOT_FOUND, as in all calls below. */
  get(guid: string): Stored<T>
  /** The answer to a search body: rows, a number, or an object with hits or aggregations. */
  search(body: unknown): unknown
  /** A record of the first data: the same guid at every start, and the same hash while its content is the same. */
  seed(fields: T, meta?: Partial<Meta>): Stored<T>
  /** A `_meta` among the fields is ignored, here and in `replace`. */
  create(fields: T, guid?: string): Stored<T>
  /** Takes a mutation list as a page sends it. */
  update(guid: string, mutations: unknown, options?: WriteOptions): Stored<T>
  replace(guid: string, fields: T, options?: WriteOptions): Stored<T>
  remove(guid: string): void
  /** Drops the record and its revisions, also where `remove` only marks. */
  forget(guid: string): void
  /** Newest first. */
  revisions(guid: string): readonly Revision[]
  addRevision(guid: string, revision: Omit<Revision, '_meta'>): void
}

export interface Store {
  readonly seed: string
  /** The number of writes so far. */
  readonly writes: number
  /** Now, in unix seconds. */
  seconds(): number
  /** The time that was so many seconds ago, in unix seconds. */
  ago(seconds: number): number
  /** A row of random numbers of its own, the same at every start. */
  random(name: string): Random
  /** Makes the collection, or finds the one of that name; options count the first time. */
  collection<T extends object = Fields>(name: string, options?: CollectionOptions<T>): Collection<T>
  snapshot(): Snapshot
  /** Tells of each write from now on; whoever followed before hears nothing more. */
  follow(hear: (write: Write) => void): void
  /** Makes a write that another store told of. */
  repeat(write: Write): void
  /**
   * Puts the data of a snapshot in place of what its collections hold; the others keep theirs. False: not a snapshot.
   * Make the collections and seed them first: data of collections that do not exist is left out.
   */
  load(snapshot: unknown): boolean
}

/** What a record and its revisions have become; null: it was dropped. */
export type Write = [collection: string, guid: string, record: Stored | null, revisions: Revision[]]

export interface Snapshot {
  collections: Record<string, { records: Stored[]; revisions: [guid: string, list: Revision[]][] }>
}

export function createStore(options: { seed: string; now?: () => number }): Store {
  const { seed, now = Date.now } = options
  const collections = new Map<string, ReturnType<typeof createCollection<Fields>>>()
  // New records get guids that no earlier start has given, since pages keep copies by guid.
  const fresh = createRandom(randomUUID())
  let writes = 0
  let hear = (_write: Write): void => {}
  function wrote(...write: Write): void {
    writes++
    hear(write)
  }

  const store: Store = {
    seed,
    get writes() {
      return writes
    },
    seconds: () => Math.floor(now() / 1000),
    ago: (seconds) => Math.floor(now() / 1000) - seconds,
    random: (name) => createRandom(`${seed}/${name}`),
    collection<T extends object>(name: string, collectionOptions: CollectionOptions<T> = {}) {
      let made = collections.get(name)
      if (!made) {
        const context = { now, fresh, seeded: store.random(name), wrote }
        made = createCollection<Fields>(name, collectionOptions as CollectionOptions<object>, context)
        collections.set(name, made)
      }
      return made.collection as unknown as Collection<T>
    },
    snapshot: () => ({
      collections: Object.fromEntries([...collections].map(([name, { save }]) => [name, save()])),
    }),
    follow: (hears) => void (hear = hears),
    repeat: ([name, guid, record, revisions]) => collections.get(name)?.repeat(guid, record, revisions),
    load(snapshot) {
      const saved = (snapshot as Partial<Snapshot> | null)?.collections
      if (!saved || typeof saved !== 'object') return false
      const entries = Object.entries(saved)
      if (!entries.every(([, data]) => Array.isArray(data?.records) && Array.isArray(data.revisions))) return false
      for (const [name, data] of entries) collections.get(name)?.load(data)
      return true
    },
  }
  return store
}

interface Context {
  now: () => number
  fresh: Random
  seeded: Random
  wrote: (...write: Write) => void
}

function createCollection<T extends object>(name: string, options: CollectionOptions<T>, context: Context) {
  const records = new Map<string, Stored<T>>()
  const revisions = new Map<string, Revision[]>()
  const { now, fresh, seeded } = context
  const seconds = () => Math.floor(now() / 1000)
  let list: readonly Stored<T>[] | null = null

  function put(fields: T, meta: Meta): Stored<T> {
    const record = { ...fields, _meta: meta }
    records.set(meta.guid, record)
    wrote(meta.guid)
    return record
  }

  function wrote(guid: string): void {
    list = null
    context.wrote(name, guid, records.get(guid) ?? null, revisions.get(guid) ?? [])
  }

  function addRevision(guid: string, revision: Omit<Revision, '_meta'>): void {
    const created = Math.floor(revision.executed / 1000)
    // Of two at the same time the later one stays first.
    const all = [{ _meta: { guid: fresh.guid(), created }, ...revision }, ...(revisions.get(guid) ?? [])]
    revisions.set(
      guid,
      all.toSorted((a, b) => b.executed - a.executed),
    )
    wrote(guid)
  }

  const collection: Collection<T> = {
    name,
    all: () => (list ??= [...records.values()]),
    find: (guid) => records.get(guid),
    get(guid) {
      const record = records.get(guid)
      if (!record) throw new ApiError('DOCUMENT_NOT_FOUND')
      return record
    },
    search: (body) => search(collection.all(), body),
    seed(fields, meta = {}) {
      const { guid = seeded.guid(), created = seconds() } = meta
      const hashed = () => createHash('md5').update(guid).update(JSON.stringify(fields)).digest('hex')
      const { update_hash = hashed() } = meta
      const all = { guid, created, updated: created, removed: 0, update_hash, entity: 1, storage: name }
      return put(fields, { ...all, ...meta, update_hash })
    },
    create(fields, guid = fresh.guid()) {
      const created = seconds()
      const meta = { created, updated: created, removed: 0, entity: 1, storage: name }
      return put(fields, { guid, ...meta, update_hash: fresh.hex(32) })
    },
    update(guid, mutations, write) {
      return collection.replace(guid, applyMutations(collection.get(guid), mutations), write)
    },
    replace(guid, fields, { by, removed } = {}) {
      const before = collection.get(guid)
      const meta = { ...before._meta, updated: seconds(), update_hash: fresh.hex(32) }
      const after = put(fields, removed === undefined ? meta : { ...meta, removed })
      if (options.revisions) {
        const secrets = new Set([...(options.secrets?.(before) ?? []), ...(options.secrets?.(after) ?? [])])
        const revision = revisionOf(before, after, secrets)
        if (revision) addRevision(guid, { executed: now(), user: by, ...revision })
      }
      return after
    },
    remove(guid) {
      if (options.marksRemoved) collection.replace(guid, collection.get(guid), { removed: seconds() })
      else collection.forget(guid)
    },
    forget(guid) {
      collection.get(guid)
      records.delete(guid)
      revisions.delete(guid)
      wrote(guid)
    },
    revisions: (guid) => revisions.get(collection.get(guid)._meta.guid) ?? [],
    addRevision,
  }

  return {
    collection,
    repeat(guid: string, record: Stored | null, all: Revision[]) {
      if (record) records.set(guid, record as Stored<T>)
      else records.delete(guid)
      revisions.set(guid, all)
      list = null
    },
    save: () => ({ records: [...records.values()], revisions: [...revisions] }),
    load(data: { records: Stored[]; revisions: [string, Revision[]][] }) {
      records.clear()
      revisions.clear()
      for (const record of data.records) records.set(record._meta.guid, record as Stored<T>)
      for (const [guid, all] of data.revisions) revisions.set(guid, all)
      list = null
    },
  }
}
