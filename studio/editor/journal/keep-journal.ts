import { Logger } from '#core/logger'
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

  async function open(): Promise<RevisionDb | null> {
    const db = await openRevisionDb(host).catch(failed('open'))
    await db?.read(blueprintGuid).then(journal.restore, failed('restore from'))
    return db
  }

  function persist(): void {
    turn = turn.then(async (db) => {
      await db?.write(blueprintGuid, journal.content()).catch(failed('persist to'))
      return db
    })
  }

  /** One after another: the first write waits until everything earlier was read. */
  let turn = host ? open() : Promise.resolve(null)
  const stop = journal.onChange(persist)

  /** Done once everything is written. */
  return async function dispose(): Promise<void> {
    stop()
    const db = await turn
    db?.close()
  }
}
