import { Logger } from '#core/events/logger'
import type { Journal } from './journal'
import { openRevisionDb, type RevisionDb } from './revision-db'

const log = new Logger('BlueprintRevisionManager')

/**
 * Lets the journal of a blueprint outlive the page. Where the browser can't keep it, or has lost it, undo works for as
 * long as the page stands.
 */
export function keepJournal(journal: Journal, { host, blueprintGuid }: { host: string; blueprintGuid: string }) {
  const failed = (what: string) => (error: unknown) => {
    log.error(`Failed to ${what} IndexedDB`, error)
    return null
  }

  /** Once everything earlier was read. */
  let db: RevisionDb | null = null

  async function open(): Promise<void> {
    const opened = await openRevisionDb(host, blueprintGuid).catch(failed('open'))
    await opened?.read().then(journal.restore, failed('restore from'))
    db = opened
    persist()
  }

  const persist = () => void db?.write(journal.content()).catch(failed('persist to'))

  const opening = host ? open() : Promise.resolve()
  const stop = journal.onChange(persist)

  /** Done once everything is on its way to the database. */
  return async function dispose(): Promise<void> {
    stop()
    await opening
    db?.close()
  }
}
