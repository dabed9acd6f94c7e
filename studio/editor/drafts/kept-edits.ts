import { Logger } from '#core/logger'
import { messageOf } from '#libs/values'
import { openDB, type DBSchema, type IDBPDatabase } from 'idb'
import { diffFields, type FieldChange } from '../journal/fields'
import type { Edit } from '../journal/journal'
import { isOperation, type Changed } from '../journal/take-back'
import type { ActionRecord } from '../model/records'

export interface KeptEditsOptions {
  readonly host: string
  readonly user: string
  blueprint(): string | undefined
}

/** Some of what one editor has changed and not settled with the cluster. */
interface EditsPart {
  session: string
  part: string
  user: string
  blueprint: string
  /** JSON of what was done to each block. */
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
const allOf = (session: string): IDBKeyRange => IDBKeyRange.bound([session], [session, []])

/**
 * Keeps on this device what the cluster doesn't have yet, so that it outlives the page. Where the browser can't, edits
 * are as safe as the page.
 */
export function createKeptEdits({ host, user, blueprint }: KeptEditsOptions) {
  const session = crypto.randomUUID()
  const ahead = new Map<string, Ahead>()
  let db: IDBPDatabase<EditsSchema> | undefined
  let opening: Promise<void> | undefined
  let release = () => {}
  /** Whether the last of it stands in the database. */
  let written = Promise.resolve(true)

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

  function write(guids: Iterable<string>): void {
    if (db) written = store(db, guids)
    else void open()
  }

  /** At once and committed by hand: the page may be gone before the database answers. */
  async function store(db: IDBPDatabase<EditsSchema>, guids: Iterable<string>): Promise<boolean> {
    const parts = new Map([...guids].map((guid) => [partOf(guid), [] as string[]]))
    for (const [guid, { operation }] of ahead) parts.get(partOf(guid))?.push(operation)
    try {
      const tx = db.transaction('edits', 'readwrite')
      const changes = [...parts].map(([part, operations]) =>
        operations.length
          ? tx.store.put({ session, part, user, blueprint: blueprint()!, operations: `[${operations.join()}]` })
          : tx.store.delete([session, part]),
      )
      tx.commit()
      await Promise.all([...changes, tx.done])
      return true
    } catch (error) {
      failed(error)
      return false
    }
  }

  const failed = (error: unknown) => log.warn('Could not keep edits on this device:', messageOf(error))

  function note(guid: string, stored: ActionRecord[], here: ActionRecord): void {
    const changes = stored.flatMap((copy) => changesOf(copy, here))
    const operation = JSON.stringify({ actionGuid: guid, changes })
    if (changes.length) ahead.set(guid, { stored, here, operation })
    else ahead.delete(guid)
  }

  return {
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
    },

    accepted(copies: readonly ActionRecord[]): void {
      const known = copies.filter(({ _meta }) => ahead.has(_meta.guid))
      for (const copy of known) note(copy._meta.guid, [copy], ahead.get(copy._meta.guid)!.here)
      if (known.length) write(known.map(({ _meta }) => _meta.guid))
    },

    /** They were reset, or gave way to somebody else's. */
    forget(guids: readonly string[]): void {
      const known = guids.filter((guid) => ahead.delete(guid))
      if (known.length) write(known)
    },

    /**
     * Hands over what editors that are gone have left of this blueprint, each one's edits once, when the blocks are
     * there. `take` answers whether it took them; otherwise they stay for another time.
     */
    async takeOver(blocks: Promise<unknown>, take: (operations: readonly Changed[]) => boolean): Promise<void> {
      await open()
      const left = (await db?.getAll('edits').catch(failed)) ?? []
      const own = left.filter((row) => row.session !== session && row.user === user && row.blueprint === blueprint())
      if (own.length) await blocks
      for (const gone of new Set(own.map((row) => row.session))) {
        await navigator.locks
          .request(lockOf(gone), { ifAvailable: true }, async (lock) => {
            const kept = lock && (await db?.getAll('edits', allOf(gone)))
            if (!kept?.length) return
            const operations = kept.flatMap((row) => readOperations(row.operations))
            if (!operations.length || take(operations)) await db?.delete('edits', allOf(gone))
          })
          .catch(failed)
      }
    },

    /** Answers whether what is left stands in the database. */
    async close(): Promise<boolean> {
      await opening
      const isKept = db !== undefined && (await written)
      db?.close()
      db = undefined
      release()
      return isKept
    },
  }
}

export type KeptEdits = ReturnType<typeof createKeptEdits>

/** None where they have been damaged. */
function readOperations(text: string): Changed[] {
  try {
    const operations: unknown = JSON.parse(text)
    return Array.isArray(operations) && operations.every(isOperation) ? operations : []
  } catch {
    return []
  }
}

/** Of a removed block all fields: whoever removes it again must know that nobody has worked on it since. */
function changesOf(stored: ActionRecord, here: ActionRecord): FieldChange[] {
  const changes = diffFields(stored, here)
  if (!here.is_removed || stored.is_removed) return changes
  const all = new Set([...changes, ...diffFields({}, stored)].map(({ key }) => key))
  return [...all].map((key) => ({ key, previousValue: stored[key], newValue: here[key] }))
}
