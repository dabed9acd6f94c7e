import { Logger } from '#core/events/logger'
import { readPreference, writePreference } from '#core/window/preferences'
import { scopedStorageKey } from '#core/window/scoped-storage'
import type { Journal, JournalContent } from './journal'
import { isTransaction, openRevisionDb, type RevisionDb } from './revision-db'

const log = new Logger('BlueprintRevisionManager')

/**
 * Keeps the journal of a blueprint in the browser's database, so that undo works after a reload. If the database fails,
 * undo works until the page ends.
 */
export function keepJournal(journal: Journal, { host, blueprintGuid }: { host: string; blueprintGuid: string }) {
  const failed = (what: string) => (error: unknown) => {
    log.error(`Failed to ${what} IndexedDB`, error)
    return null
  }

  /** The database, once the earlier steps are read from it. */
  let db: RevisionDb | null = null
  let isOpening = host !== ''
  /** Storage key for the first steps: on a busy device the database opens seconds after the first edit. */
  const early = scopedStorageKey(host, `early-steps:${blueprintGuid}`)

  async function open(): Promise<void> {
    const opened = await openRevisionDb(host, blueprintGuid).catch(failed('open'))
    await opened?.read().then(journal.restore, failed('restore from'))
    db = opened
    isOpening = false
    persist()
    writePreference(early, '')
  }

  function persist(): void {
    if (db) db.write(journal.content()).catch(failed('persist to'))
    else if (isOpening) writePreference(early, JSON.stringify(journal.content()))
  }

  const left = readSteps(readPreference(early))
  if (left) journal.restore(left)
  const opening = host ? open() : Promise.resolve()
  const stop = journal.onChange(persist)

  /** Ends once everything is on its way to the database. */
  return async function dispose(): Promise<void> {
    stop()
    await opening
    db?.close()
  }
}

function readSteps(text: string | null): JournalContent | null {
  try {
    const content = JSON.parse(text!) as JournalContent | null
    return content?.transactions.every(isTransaction) ? content : null
  } catch {
    return null
  }
}
