import type { AssistantEventType, NewEvent, StoredEvent } from '#libs/assistant/events'
import { isObject, messageOf } from '#libs/values'
import { join } from 'node:path'
import type { Logger } from '../../lib/types'
import { isConversationId, readLane, shortLine, type Lane } from './lane'
import { recapOf } from './recap'

/** Conversations that are kept for each user of a cluster; helpers stay with their lead. */
const MAX_KEPT = 30
const MAX_EVENTS = 1500
/** Characters of what steps were asked and gave. The oldest go first; the steps stay. */
const DETAIL_BUDGET = 1_500_000
const DETAIL_KEYS = ['input', 'output', 'diff', 'chart']
const TITLE_CHARS = 60
/** These tell how engines and questions end: nobody has said or done anything, so the conversation is no newer. */
const ASIDE: ReadonlySet<AssistantEventType> = new Set([
  'context',
  'limit',
  'approval-settled',
  'studio-run-done',
  'conversation-ended',
])

interface ConversationRecord {
  id: string
  /** Whose it is: who else signs in there neither sees nor loses it. */
  user: string
  title: string
  createdAt: number
  /** When somebody has last said or done something in it. */
  updatedAt: number
  lane: Lane | null
  events: StoredEvent[]
  /** Characters of detail; null: not counted yet. */
  detail: number | null
  /** The number of the newest event. */
  newest: number
}

export interface StoredSummary {
  id: string
  title: string
  createdAt: number
  updatedAt: number
  helperOf?: string
}

export interface RecordFiles {
  /** Folders and files are for this user alone. A file is written beside and renamed. */
  mkdir(path: string): void
  writeFile(path: string, text: string): void
  readFile(path: string): string
  readdir(path: string): string[]
  remove(path: string): void
}

const detailOf = (event: StoredEvent): number =>
  DETAIL_KEYS.reduce((sum, key) => {
    const value = (event as Record<string, unknown>)[key]
    if (value === undefined || value === null) return sum
    return sum + (typeof value === 'string' ? value : JSON.stringify(value)).length
  }, 0)

const isEvent = (value: unknown): value is StoredEvent => isObject(value) && typeof value.type === 'string'
const numberIn = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0)

/** What was said in each conversation: what pages list and read. It knows nothing of processes. */
export function createRecords({
  files,
  dirFor,
  namesOf,
  onDrop,
  now = Date.now,
  log,
}: {
  files: RecordFiles
  dirFor(cluster: string): string
  /** The names of who is signed in there, the surest first: an earlier session may have lacked that one. */
  namesOf(cluster: string): readonly string[]
  /** A conversation is gone, and so may be what others hold for it. May be told twice. */
  onDrop(cluster: string, id: string): void
  now?: () => number
  log: Logger
}) {
  /** By cluster and user. */
  const stores = new Map<string, Map<string, ConversationRecord>>()
  const userOf = (cluster: string): string => namesOf(cluster)[0] ?? ''
  const keyOf = (cluster: string): string => `${cluster}\n${userOf(cluster)}`
  const fileOf = (cluster: string, id: string): string => join(dirFor(cluster), `${id}.json`)

  function namesIn(cluster: string): string[] {
    try {
      return files.readdir(dirFor(cluster))
    } catch {
      return []
    }
  }
  const idsIn = (cluster: string): string[] =>
    namesIn(cluster).flatMap((name) => {
      const id = name.replace(/\.json$/, '')
      return id !== name && isConversationId(id) ? id : []
    })

  /** Null: it is no conversation. Fails when it can't be read. */
  function read(cluster: string, id: string): ConversationRecord | null {
    const stored: unknown = JSON.parse(files.readFile(fileOf(cluster, id)))
    if (!isObject(stored) || stored.id !== id || !Array.isArray(stored.events)) return null
    const events = stored.events.filter(isEvent).slice(-MAX_EVENTS)
    return {
      id,
      user: typeof stored.user === 'string' ? stored.user : userOf(cluster),
      title: typeof stored.title === 'string' ? stored.title : '',
      createdAt: numberIn(stored.createdAt),
      updatedAt: numberIn(stored.updatedAt),
      lane: readLane(stored.lane),
      // No engine runs for it: the studio may have ended in the middle of a turn.
      events: [...events, { type: 'conversation-ended' }],
      detail: null,
      newest: Math.max(0, ...events.map(({ n }) => numberIn(n))),
    }
  }

  function storeOf(cluster: string): Map<string, ConversationRecord> {
    const known = stores.get(keyOf(cluster))
    if (known) return known
    const store = new Map<string, ConversationRecord>()
    stores.set(keyOf(cluster), store)
    for (const id of idsIn(cluster)) {
      try {
        const record = read(cluster, id)
        if (record && [userOf(cluster), ...namesOf(cluster)].includes(record.user)) store.set(id, record)
      } catch (error) {
        log.warn('could not read a stored conversation:', messageOf(error))
      }
    }
    return store
  }

  function save(
    cluster: string,
    { detail: _detail, newest: _newest, lane, events, ...record }: ConversationRecord,
  ): void {
    try {
      files.mkdir(dirFor(cluster))
      files.writeFile(fileOf(cluster, record.id), JSON.stringify({ ...record, ...(lane && { lane }), events }))
    } catch (error) {
      log.warn('could not store a conversation:', messageOf(error))
    }
  }

  const helpersOf = (cluster: string, lead: string): string[] =>
    [...storeOf(cluster).values()].filter(({ lane }) => lane?.lead === lead).map(({ id }) => id)

  function removeFile(path: string): void {
    try {
      files.remove(path)
    } catch {
      // The file was never written, or is gone.
    }
  }

  /** With its helpers, which go first. */
  function drop(cluster: string, id: string, seen = new Set([id])): void {
    // Lanes come from files: one may name itself, or another in a ring.
    for (const helper of helpersOf(cluster, id)) if (!seen.has(helper)) drop(cluster, helper, seen.add(helper))
    storeOf(cluster).delete(id)
    removeFile(fileOf(cluster, id))
    try {
      onDrop(cluster, id)
    } catch (error) {
      log.warn('could not clean up after a removed conversation:', messageOf(error))
    }
  }

  const newestFirst = (records: Iterable<ConversationRecord>): ConversationRecord[] =>
    [...records].toSorted((one, other) => other.updatedAt - one.updatedAt)

  function letDetailGo(record: ConversationRecord, added: StoredEvent): void {
    const size = detailOf(added)
    if (!size) return
    record.detail =
      record.detail === null ? record.events.reduce((sum, event) => sum + detailOf(event), 0) : record.detail + size
    for (const event of record.events) {
      if (record.detail <= DETAIL_BUDGET) return
      const gone = detailOf(event)
      if (!gone) continue
      for (const key of DETAIL_KEYS) delete (event as Record<string, unknown>)[key]
      Object.assign(event, { trimmed: true })
      record.detail -= gone
    }
  }

  function add(record: ConversationRecord, event: StoredEvent): void {
    const last = record.events.at(-1)
    if (event.type === 'text' && last?.type === 'text') {
      last.text += event.text
      last.n = event.n
      return
    }
    const stored = { ...event }
    record.events.push(stored)
    if (record.events.length > MAX_EVENTS) {
      const oldest = record.events.shift()!
      if (record.detail !== null) record.detail -= detailOf(oldest)
    }
    letDetailGo(record, stored)
  }

  return {
    /** Newest first. */
    list: (cluster: string): StoredSummary[] =>
      newestFirst(storeOf(cluster).values())
        .filter(({ events }) => events.length)
        .map(({ id, title, createdAt, updatedAt, lane }) => ({
          id,
          title,
          createdAt,
          updatedAt,
          ...(lane && { helperOf: lane.lead }),
        })),
    helpersOf,
    lanes: (cluster: string): { id: string; lane: Lane }[] =>
      [...storeOf(cluster).values()].flatMap(({ id, lane }) => (lane ? { id, lane: structuredClone(lane) } : [])),
    lane: (cluster: string, id: string): Lane | null => structuredClone(storeOf(cluster).get(id)?.lane ?? null),
    isHelper: (cluster: string, id: string): boolean => Boolean(storeOf(cluster).get(id)?.lane),
    setLane(cluster: string, id: string, patch: Partial<Lane>): boolean {
      const record = storeOf(cluster).get(id)
      const lane = record?.lane && readLane({ ...record.lane, ...patch })
      if (!record || !lane) return false
      record.lane = lane
      save(cluster, record)
      return true
    },

    has: (cluster: string, id: string): boolean => storeOf(cluster).has(id),
    /** Of a conversation of who is signed in there, as far as it was read. */
    clusterOf(id: string): string | null {
      const clusters = [...stores.keys()].map((key) => key.split('\n')[0]!)
      return clusters.find((cluster) => stores.get(keyOf(cluster))?.has(id)) ?? null
    },
    /** With a lane it is a helper's. The oldest conversations may give way to it. */
    create(cluster: string, id: string, job: unknown = null): string {
      const store = storeOf(cluster)
      const lane = readLane(job)
      const [createdAt, user] = [now(), userOf(cluster)]
      const record = {
        id,
        user,
        title: lane?.title ?? '',
        createdAt,
        updatedAt: createdAt,
        lane,
        events: [],
        detail: null,
        newest: 0,
      }
      store.set(id, record)
      if (lane) save(cluster, record)
      const own = [...store.values()].filter((other) => !other.lane || !store.has(other.lane.lead))
      for (const old of newestFirst(own).slice(MAX_KEPT)) drop(cluster, old.id)
      return id
    },
    /** For the next event of the conversation. */
    nextNumber(cluster: string, id: string): number {
      const record = storeOf(cluster).get(id)
      return record ? ++record.newest : 1
    },
    /** `persist`: the file is written now, not with the next one. */
    append(cluster: string, id: string, event: NewEvent & { at?: number }, persist = false): void {
      const record = storeOf(cluster).get(id)
      if (!record) return
      add(record, event)
      if (event.type === 'user-message' && !record.title) record.title = shortLine(event.text, TITLE_CHARS)
      if (!ASIDE.has(event.type)) record.updatedAt = now()
      if (persist) save(cluster, record)
    },
    events: (cluster: string, id: string): StoredEvent[] =>
      (storeOf(cluster).get(id)?.events ?? []).map((event) => ({ ...event })),
    isEmpty: (cluster: string, id: string): boolean => !storeOf(cluster).get(id)?.events.length,
    recap: (cluster: string, id: string): string => recapOf(storeOf(cluster).get(id)?.events ?? []),

    remove(cluster: string, id: string): boolean {
      const isHeld = storeOf(cluster).has(id)
      drop(cluster, id)
      return isHeld
    },
    /** The user has signed out: what was theirs goes, and what nobody can read. Others' conversations stay. */
    forgetCluster(cluster: string): void {
      for (const id of Array.from(storeOf(cluster).keys())) drop(cluster, id)
      stores.delete(keyOf(cluster))
      // The studio was killed in the middle of a write.
      for (const name of namesIn(cluster)) if (name.endsWith('.tmp')) removeFile(join(dirFor(cluster), name))
      for (const id of idsIn(cluster)) {
        try {
          if (!read(cluster, id)) removeFile(fileOf(cluster, id))
        } catch {
          removeFile(fileOf(cluster, id))
        }
      }
    },
  }
}

export type Records = ReturnType<typeof createRecords>
