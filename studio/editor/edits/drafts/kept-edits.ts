import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { openDB, type DBSchema, type IDBPDatabase } from 'idb'
import { diffFields, type FieldChange } from '../journal/fields'
import type { Edit } from '../journal/journal'
import { isOperation, type Changed } from '../journal/take-back'
import { settingsOf } from '../../model/component-blocks'
import type { ActionRecord } from '../../model/records'
import type { UnfinishedBatch } from './asked-blocks'
import type { Joined, Own } from './glossary'
import { joinEdits } from './join-edits'
import type { LateWrite } from './late-writes'

export interface KeptEditsOptions {
  readonly host: string
  readonly user: string
  /** Earlier versions of the studio kept the edits under this name instead of the user's guid. */
  readonly username: string
  blueprint(): string | undefined
  /** The connection by which the cluster gets the edits now. */
  sender(): string | undefined
}

/** A part of the edits that one page has made and the cluster lacks. */
interface EditsPart {
  session: string
  part: string
  user: string
  blueprint: string
  /** Only in the part `SENDERS`. */
  senders?: readonly string[]
  /** JSON of what was done to each block; in the part `ASKED`, of the new blocks that the cluster was still making. */
  operations: string
}

interface EditsSchema extends DBSchema {
  edits: { key: [session: string, part: string]; value: EditsPart }
}

interface PendingEdit {
  /**
   * The copies that the cluster may have: the last one that is certain, and those that were sent since. Each with what
   * others have done to the block meanwhile, so that only the operator's own edit is missing there.
   */
  readonly stored: Map<ActionRecord, ActionRecord>
  readonly own: Own
  /** JSON of what was done to the block. */
  readonly operation: string
}

const log = new Logger('BlueprintView')

/** The browser's lock that a page holds as long as it is there. Once it is free, others may take over the edits. */
const lockOf = (session: string): string => `kelm-edits-${session}`

/** The part in which edits of a block stand. An edit writes its part only, however many blocks wait for the cluster. */
const partOf = (guid: string): string => guid.slice(-1)
/** The part with the connections by which the edits were sent. */
const SENDERS = 'senders'
/** The part with the writes that were given up. */
const LATE = 'late'
/** The part with pastes of which the cluster hasn't made all blocks yet. */
const ASKED = 'asked'
/** Enough for a day on a bad line. What was sent by earlier connections has long arrived, or never will. */
const MOST_SENDERS = 50
/** So many earlier values are remembered of each block. */
const MOST_EARLIER = 50
const allOf = (session: string): IDBKeyRange => IDBKeyRange.bound([session], [session, []])

/**
 * Keeps on this device what the cluster doesn't have yet, so that it outlives the page. Where the browser can't, edits
 * are as safe as the page.
 */
export function createKeptEdits({ host, user, username, blueprint, sender }: KeptEditsOptions) {
  /** The name of this page's edits. Names sort by age. */
  const session = `${Date.now()}-${crypto.randomUUID()}`
  const pending = new Map<string, PendingEdit>()
  /** Values that were sent before the newest, by this page or an earlier one: a late write may still bring them. */
  const earlier = new Map<string, readonly FieldChange[]>()
  /** JSON of the writes that were given up, by block. */
  const late = new Map<string, string>()
  /** Connections by which this page and earlier ones sent edits. The cluster may still be at work on some of them. */
  const senders = new Set<string>()
  let db: IDBPDatabase<EditsSchema> | undefined
  let opening: Promise<void> | undefined
  let release = () => {}
  let written = Promise.resolve()
  let hasFailed = false
  let isLateWaiting = false

  const open = (): Promise<void> =>
    (opening ??= openAsOwn().catch((error) => log.warn('Edits are not kept on this device:', messageOf(error))))

  async function openAsOwn(): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      const hold = () => new Promise<void>((done) => (resolve(), (release = done)))
      navigator.locks.request(lockOf(session), hold).catch(reject)
    })
    db = await openDB<EditsSchema>(`kelm-kept-edits-${host.toLowerCase()}`, 1, {
      upgrade: (opened) => void opened.createObjectStore('edits', { keyPath: ['session', 'part'] }),
    })
    if (pending.size) write(pending.keys())
  }

  const asPart = (part: string, operations: string): EditsPart => ({
    session,
    part,
    user,
    blueprint: blueprint()!,
    operations,
  })

  function write(guids: Iterable<string>): void {
    if (db) written = store(db, guids)
    else void open()
  }

  /** Writes at once, and commits by hand: the page may have ended before the database answers. */
  async function store(db: IDBPDatabase<EditsSchema>, guids: Iterable<string>): Promise<void> {
    const parts = new Map([...guids].map((guid) => [partOf(guid), [] as string[]]))
    for (const [guid, { operation }] of pending) parts.get(partOf(guid))?.push(operation)
    try {
      const tx = db.transaction('edits', 'readwrite')
      const changes = [...parts].map(([part, operations]) =>
        operations.length ? tx.store.put(asPart(part, `[${operations.join()}]`)) : tx.store.delete([session, part]),
      )
      tx.commit()
      await Promise.all([...changes, tx.done])
      hasFailed = false
    } catch (error) {
      hasFailed = true
      failed(error)
    }
  }

  function noteSenders(names: readonly string[]): void {
    if (!db || names.every((name) => senders.has(name))) return
    for (const name of names) senders.add(name)
    db.put('edits', { ...asPart(SENDERS, '[]'), senders: [...senders].slice(-MOST_SENDERS) }).catch(failed)
  }

  /** Keeps the writes of the block that were given up, as far as they would still change it. */
  function keepLate(guid: string, writes: readonly LateWrite[]): void {
    if (writes.length) late.set(guid, writes.map((write) => JSON.stringify(write)).join())
    else if (!late.delete(guid)) return
    // Thousands of blocks may change in the same moment.
    if (!isLateWaiting) queueMicrotask(storeLate)
    isLateWaiting = true
  }

  function storeLate(): void {
    isLateWaiting = false
    db?.put('edits', asPart(LATE, `[${[...late.values()].join()}]`)).catch(failed)
  }

  function keepAsked(batches: readonly UnfinishedBatch[]): void {
    const part = asPart(ASKED, JSON.stringify(batches))
    const kept = batches.length ? db?.put('edits', part) : db?.delete('edits', [session, ASKED])
    kept?.catch(failed)
  }

  function noteEarlier(guid: string, changes: readonly FieldChange[]): void {
    if (changes.length) earlier.set(guid, [...changes, ...(earlier.get(guid) ?? [])].slice(0, MOST_EARLIER))
  }

  const failed = (error: unknown) => log.warn('Could not keep edits on this device:', messageOf(error))

  /** Whether all pending edits stand in the database, or are on their way there. */
  const isKept = (): boolean => db !== undefined && !hasFailed

  /** Locks the edits of all pages that have ended until `use` has settled. */
  async function withLocks(sessions: readonly string[], use: (ended: string[]) => Promise<void>): Promise<void> {
    const [first, ...others] = sessions
    if (!first) return use([])
    await navigator.locks.request(lockOf(first), { ifAvailable: true }, (lock) =>
      withLocks(others, (ended) => use(lock ? [first, ...ended] : ended)),
    )
  }

  function note(guid: string, stored: PendingEdit['stored'], own: Own): void {
    const changes = [...stored.values()].flatMap((copy) => changesOf(copy, own))
    const isChanged = ({ key }: FieldChange) => changes.some((change) => change.key === key)
    const old = earlier.get(guid)?.filter(isChanged) ?? []
    const operation = JSON.stringify({ actionGuid: guid, changes: [...changes, ...old] })
    if (changes.length) pending.set(guid, { stored, own, operation })
    else pending.delete(guid)
  }

  // Now, since the database answers slowly once thousands of blocks are being drawn.
  void open()

  return {
    keepLate,
    keepAsked,

    edited(changes: Edit['changes']): void {
      for (const { before, after } of changes) {
        const { guid } = after._meta
        note(guid, pending.get(guid)?.stored ?? new Map([[before, before]]), after)
      }
      write(changes.map(({ after }) => after._meta.guid))
    },

    /** The edit has taken in what others did to the block. That is theirs, and never put back from here. */
    joined(joined: Joined): void {
      const { guid } = joined._meta
      const edit = pending.get(guid)
      if (!edit) return
      const { stored, own } = edit
      // Nothing is left of an edit where they have removed the block.
      if (joined.is_removed && !own.is_removed) pending.delete(guid)
      else note(guid, new Map([...stored].map(([sent, copy]) => [sent, joinEdits(own, copy, joined)])), joined)
      write([guid])
    },

    /** From now on the cluster may have these copies, whether or not it answers. */
    sent(copies: readonly ActionRecord[]): void {
      for (const copy of copies) {
        const stored = pending.get(copy._meta.guid)?.stored
        if (stored && !stored.has(copy)) stored.set(copy, copy)
      }
      const name = sender()
      if (name) noteSenders([name])
    },

    accepted(copies: readonly ActionRecord[]): void {
      const settled = copies.filter(({ _meta }) => pending.has(_meta.guid))
      for (const copy of settled) {
        const { guid } = copy._meta
        const { stored, own } = pending.get(guid)!
        const accepted = stored.get(copy) ?? copy
        // The first copy was with the cluster before, all others were sent.
        const givenUp = [...stored.values()].slice(1).filter((sent) => sent !== accepted)
        noteEarlier(
          guid,
          givenUp.flatMap((sent) => changesOf(sent, accepted)),
        )
        note(guid, new Map([[copy, accepted]]), own)
      }
      if (settled.length) write(settled.map(({ _meta }) => _meta.guid))
    },

    /** For edits that were reset, or gave way to somebody else's. */
    forget(guids: readonly string[]): void {
      const forgotten = guids.filter((guid) => pending.delete(guid))
      if (forgotten.length) write(forgotten)
    },

    /**
     * Hands over what ended pages have left of this blueprint, once `blocks` has settled, and each edit to one page
     * only. All that was done to a block comes together, the newest first, so that the operator's own edits are never
     * taken for somebody else's. As the cluster may still be at work for those pages, `take` also gets their
     * connections, the writes that they gave up, and the blocks that were still being made. It answers whether it took
     * all this; otherwise it stays for another time.
     */
    async takeOver(
      blocks: () => Promise<unknown>,
      take: (
        all: readonly Changed[],
        senders: readonly string[],
        givenUp: readonly LateWrite[],
        unfinished: UnfinishedBatch[],
      ) => boolean,
    ): Promise<void> {
      await open()
      const rows = (await db?.getAll('edits').catch(failed)) ?? []
      const isOwn = (row: EditsPart) => [user, username].includes(row.user) && row.blueprint === blueprint()
      const own = rows.filter((row) => row.session !== session && isOwn(row))
      if (!own.length) return
      await withLocks([...new Set(own.map((row) => row.session))].reverse(), async (ended) => {
        const kept = (await Promise.all(ended.map((one) => db?.getAll('edits', allOf(one)) ?? []))).flat()
        // Nothing below waits before the edits are on the canvas: otherwise the blocks would be seen without them.
        const areThere = await blocks().then(
          () => true,
          () => false,
        )
        if (!areThere) return
        const operations = kept.flatMap((row) => (row.part === LATE ? [] : readOperations(row.operations)))
        const givenUp = kept.flatMap((row) => (row.part === LATE ? readOperations(row.operations) : []))
        const newer = operations.flatMap(({ actionGuid }) => pending.get(actionGuid)?.operation ?? [])
        const all = byBlock([...readOperations(`[${newer.join()}]`), ...operations])
        const sentBy = kept.flatMap((row) => row.senders ?? [])
        const unfinished = kept.flatMap((row) => (row.part === ASKED ? readBatches(row.operations) : []))
        if (kept.length && !take(all, sentBy, givenUp as LateWrite[], unfinished)) return
        noteSenders(sentBy)
        for (const { actionGuid, changes } of operations) noteEarlier(actionGuid, changes)
        await Promise.all(ended.map((one) => db?.delete('edits', allOf(one))))
      }).catch(failed)
    },

    isKept,

    /** Answers whether all edits that the cluster lacks stand in the database. */
    async close(): Promise<boolean> {
      await opening
      await written
      const areKept = isKept()
      db?.close()
      db = undefined
      release()
      return areKept
    },
  }
}

export type KeptEdits = ReturnType<typeof createKeptEdits>

function byBlock(operations: readonly Changed[]): Changed[] {
  const all = new Map<string, FieldChange[]>()
  for (const { actionGuid, changes } of operations) all.set(actionGuid, [...(all.get(actionGuid) ?? []), ...changes])
  return [...all].map(([actionGuid, changes]) => ({ actionGuid, changes }))
}

/** Reads what was kept, or nothing where that is damaged. */
function readOperations(text: string): Changed[] {
  try {
    const operations: unknown = JSON.parse(text)
    return Array.isArray(operations) && operations.every(isOperation) ? operations : []
  } catch {
    return []
  }
}

function readBatches(text: string): UnfinishedBatch[] {
  try {
    return JSON.parse(text) as UnfinishedBatch[]
  } catch {
    return []
  }
}

/**
 * What the own copy changes. For a removal these are all fields of the block: it is only removed again if nobody has
 * worked on any of them since.
 */
function changesOf(stored: ActionRecord, own: Own): FieldChange[] {
  const changes = diffFields(stored, own)
  if (!own.is_removed || stored.is_removed) return changes
  const all = new Set([...changes, ...diffFields({}, stored)].map(({ key }) => key))
  const [before, now] = [settingsOf(stored), settingsOf(own)]
  return [...all].map((key) => ({ key, previousValue: before[key], newValue: now[key] }))
}
