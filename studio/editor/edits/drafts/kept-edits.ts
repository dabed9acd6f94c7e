import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { openDB, type DBSchema, type IDBPDatabase } from 'idb'
import { diffFields, type FieldChange } from '../journal/fields'
import type { Edit } from '../journal/journal'
import { isOperation, type Changed } from '../journal/take-back'
import { settingsOf } from '../../model/component-blocks'
import type { ActionRecord } from '../../model/records'
import type { LeftBatch } from './asked-blocks'
import type { LateWrite } from './late-writes'

export interface KeptEditsOptions {
  readonly host: string
  readonly user: string
  /** Earlier versions of the studio kept the edits under it. */
  readonly username: string
  blueprint(): string | undefined
  /** By this name others hear of what the window does now. */
  sender(): string | undefined
}

/** Some of what one editor has changed and not settled with the cluster. */
interface EditsPart {
  session: string
  part: string
  user: string
  blueprint: string
  /** In a part of their own: see `senders`. */
  senders?: readonly string[]
  /** JSON of what was done to each block; in the part `ASKED`, of the blocks that were still to come. */
  operations: string
}

interface EditsSchema extends DBSchema {
  edits: { key: [session: string, part: string]; value: EditsPart }
}

interface Ahead {
  /** The copies that the cluster may have: the last one known, and those that were sent since. */
  readonly stored: ActionRecord[]
  readonly here: ActionRecord
  /** JSON */
  readonly operation: string
}

const log = new Logger('BlueprintView')

/** Held by an editor for as long as its edits are its own business. The browser frees it when the page dies. */
const lockOf = (session: string): string => `kelm-edits-${session}`

/** One edit writes one part, and so costs little however many blocks wait for the cluster. */
const partOf = (guid: string): string => guid.slice(-1)
const SENDERS = 'senders'
/** What was given up, in a part of its own too: the cluster lacks nothing until it carries that out. */
const LATE = 'late'
/** Blocks that were to come together, until all are there. */
const ASKED = 'asked'
/** Of a day on a bad line. What was sent under earlier names has long arrived, or never will. */
const MOST_SENDERS = 50
/** Of each block. */
const MOST_EARLIER = 50
const allOf = (session: string): IDBKeyRange => IDBKeyRange.bound([session], [session, []])

/**
 * Keeps on this device what the cluster doesn't have yet, so that it outlives the page. Where the browser can't, edits
 * are as safe as the page.
 */
export function createKeptEdits({ host, user, username, blueprint, sender }: KeptEditsOptions) {
  /** They sort by age. */
  const session = `${Date.now()}-${crypto.randomUUID()}`
  const ahead = new Map<string, Ahead>()
  /** Values that were sent before the newest, here or by an editor that is gone: an old write may still bring them. */
  const earlier = new Map<string, readonly FieldChange[]>()
  /** JSON of what was given up, by block. */
  const late = new Map<string, string>()
  /** Under these names this editor, and those before it, have sent edits: the cluster may still be at work on some. */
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
    if (ahead.size) write(ahead.keys())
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

  /** At once and committed by hand: the page may be gone before the database answers. */
  async function store(db: IDBPDatabase<EditsSchema>, guids: Iterable<string>): Promise<void> {
    const parts = new Map([...guids].map((guid) => [partOf(guid), [] as string[]]))
    for (const [guid, { operation }] of ahead) parts.get(partOf(guid))?.push(operation)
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

  /** Writes of the block that were given up, as far as they would still change it. */
  function keepLate(guid: string, writes: readonly LateWrite[]): void {
    if (writes.length) late.set(guid, writes.map((write) => JSON.stringify(write)).join())
    else if (!late.delete(guid)) return
    // They come by the thousand.
    if (!isLateWaiting) queueMicrotask(storeLate)
    isLateWaiting = true
  }

  function storeLate(): void {
    isLateWaiting = false
    db?.put('edits', asPart(LATE, `[${[...late.values()].join()}]`)).catch(failed)
  }

  function keepAsked(batches: readonly LeftBatch[]): void {
    const part = asPart(ASKED, JSON.stringify(batches))
    const kept = batches.length ? db?.put('edits', part) : db?.delete('edits', [session, ASKED])
    kept?.catch(failed)
  }

  function noteEarlier(guid: string, changes: readonly FieldChange[]): void {
    if (changes.length) earlier.set(guid, [...changes, ...(earlier.get(guid) ?? [])].slice(0, MOST_EARLIER))
  }

  const failed = (error: unknown) => log.warn('Could not keep edits on this device:', messageOf(error))

  /** Whether what is ahead stands in the database, or is on its way there. */
  const isKept = (): boolean => db !== undefined && !hasFailed

  /** Those of the sessions whose editors are gone are nobody else's until `use` ends. */
  async function withLocks(sessions: readonly string[], use: (gone: string[]) => Promise<void>): Promise<void> {
    const [first, ...others] = sessions
    if (!first) return use([])
    await navigator.locks.request(lockOf(first), { ifAvailable: true }, (lock) =>
      withLocks(others, (gone) => use(lock ? [first, ...gone] : gone)),
    )
  }

  function note(guid: string, stored: ActionRecord[], here: ActionRecord): void {
    const changes = stored.flatMap((copy) => changesOf(copy, here))
    const isChanged = ({ key }: FieldChange) => changes.some((change) => change.key === key)
    const old = earlier.get(guid)?.filter(isChanged) ?? []
    const operation = JSON.stringify({ actionGuid: guid, changes: [...changes, ...old] })
    if (changes.length) ahead.set(guid, { stored, here, operation })
    else ahead.delete(guid)
  }

  // Before thousands of blocks are drawn: then the database answers slowly.
  void open()

  return {
    keepLate,
    keepAsked,

    edited(changes: Edit['changes']): void {
      for (const { before, after } of changes) {
        const { guid } = after._meta
        note(guid, ahead.get(guid)?.stored ?? [before], after)
      }
      write(changes.map(({ after }) => after._meta.guid))
    },

    /** On their way: from now on the cluster may have these, whether or not it answers. */
    sent(copies: readonly ActionRecord[]): void {
      for (const copy of copies) {
        const stored = ahead.get(copy._meta.guid)?.stored
        if (stored && !stored.includes(copy)) stored.push(copy)
      }
      const name = sender()
      if (name) noteSenders([name])
    },

    accepted(copies: readonly ActionRecord[]): void {
      const known = copies.filter(({ _meta }) => ahead.has(_meta.guid))
      for (const copy of known) {
        const { guid } = copy._meta
        const { stored, here } = ahead.get(guid)!
        // The first is how the cluster had it, all others were sent.
        const givenUp = stored.slice(1).filter((sent) => sent !== copy)
        noteEarlier(
          guid,
          givenUp.flatMap((sent) => changesOf(sent, copy)),
        )
        note(guid, [copy], here)
      }
      if (known.length) write(known.map(({ _meta }) => _meta.guid))
    },

    /** They were reset, or gave way to somebody else's. */
    forget(guids: readonly string[]): void {
      const known = guids.filter((guid) => ahead.delete(guid))
      if (known.length) write(known)
    },

    /**
     * Hands over what editors that are gone have left of this blueprint, each one's edits once, when the blocks are
     * there. All that was done to a block comes together, the newest first, so that the operator's own edits are never
     * taken for somebody else's. `take` answers whether it took them; otherwise they stay for another time. It also
     * hears under which names they were sent, which writes were given up, and which blocks were still being made: the
     * cluster may still be at work on them.
     */
    async takeOver(
      blocks: () => Promise<unknown>,
      take: (
        all: readonly Changed[],
        senders: readonly string[],
        late: readonly LateWrite[],
        asked: LeftBatch[],
      ) => boolean,
    ): Promise<void> {
      await open()
      const left = (await db?.getAll('edits').catch(failed)) ?? []
      const isOwn = (row: EditsPart) => [user, username].includes(row.user) && row.blueprint === blueprint()
      const own = left.filter((row) => row.session !== session && isOwn(row))
      if (!own.length) return
      await withLocks([...new Set(own.map((row) => row.session))].reverse(), async (gone) => {
        const kept = (await Promise.all(gone.map((one) => db?.getAll('edits', allOf(one)) ?? []))).flat()
        // From here on nothing waits any more, or the blocks would be seen without the edits.
        const areThere = await blocks().then(
          () => true,
          () => false,
        )
        if (!areThere) return
        const operations = kept.flatMap((row) => (row.part === LATE ? [] : readOperations(row.operations)))
        const givenUp = kept.flatMap((row) => (row.part === LATE ? readOperations(row.operations) : []))
        const newer = operations.flatMap(({ actionGuid }) => ahead.get(actionGuid)?.operation ?? [])
        const all = byBlock([...readOperations(`[${newer.join()}]`), ...operations])
        const sentBy = kept.flatMap((row) => row.senders ?? [])
        const asked = kept.flatMap((row) => (row.part === ASKED ? readBatches(row.operations) : []))
        if (kept.length && !take(all, sentBy, givenUp as LateWrite[], asked)) return
        noteSenders(sentBy)
        for (const { actionGuid, changes } of operations) noteEarlier(actionGuid, changes)
        await Promise.all(gone.map((one) => db?.delete('edits', allOf(one))))
      }).catch(failed)
    },

    isKept,

    /** Answers whether what is left stands in the database. */
    async close(): Promise<boolean> {
      await opening
      await written
      const isLeft = isKept()
      db?.close()
      db = undefined
      release()
      return isLeft
    },
  }
}

export type KeptEdits = ReturnType<typeof createKeptEdits>

function byBlock(operations: readonly Changed[]): Changed[] {
  const all = new Map<string, FieldChange[]>()
  for (const { actionGuid, changes } of operations) all.set(actionGuid, [...(all.get(actionGuid) ?? []), ...changes])
  return [...all].map(([actionGuid, changes]) => ({ actionGuid, changes }))
}

/** None where they have been damaged. */
function readOperations(text: string): Changed[] {
  try {
    const operations: unknown = JSON.parse(text)
    return Array.isArray(operations) && operations.every(isOperation) ? operations : []
  } catch {
    return []
  }
}

function readBatches(text: string): LeftBatch[] {
  try {
    return JSON.parse(text) as LeftBatch[]
  } catch {
    return []
  }
}

/** Of a removed block all fields: whoever removes it again must know that nobody has worked on it since. */
function changesOf(stored: ActionRecord, here: ActionRecord): FieldChange[] {
  const changes = diffFields(stored, here)
  if (!here.is_removed || stored.is_removed) return changes
  const all = new Set([...changes, ...diffFields({}, stored)].map(({ key }) => key))
  const [before, now] = [settingsOf(stored), settingsOf(here)]
  return [...all].map((key) => ({ key, previousValue: before[key], newValue: now[key] }))
}
