import { isObject } from '#libs/values'
import { deleteDB, openDB, type DBSchema } from 'idb'
import type { JournalContent, RevisionTransaction } from './journal'
import { isOperation } from './take-back'

interface RevisionSchema extends DBSchema {
  transactions: {
    key: string
    value: RevisionTransaction & { blueprintGuid: string }
    indexes: { blueprintGuid: string; timestamp: number }
  }
  state: { key: string; value: { blueprintGuid: string; count: number; currentIndex: number; lastUpdated: number } }
}

/** Opens the stored journal of one blueprint. Damaged steps count as a failure to read. */
export async function openRevisionDb(host: string, blueprintGuid: string) {
  // Removes an earlier database, which all clusters shared.
  void deleteDB('blueprint-revisions').catch(() => {})

  const db = await openDB<RevisionSchema>(`blueprint-revisions-${host.toLowerCase()}`, 2, {
    upgrade(opened) {
      for (const name of Array.from(opened.objectStoreNames)) opened.deleteObjectStore(name)
      const transactions = opened.createObjectStore('transactions', { keyPath: 'id' })
      transactions.createIndex('blueprintGuid', 'blueprintGuid')
      transactions.createIndex('timestamp', 'timestamp')
      opened.createObjectStore('state', { keyPath: 'blueprintGuid' })
    },
    blocking: () => db.close(),
  })
  /** Ids of the stored steps, as far as this window knows. */
  let stored: ReadonlySet<string> = new Set()

  return {
    async read(): Promise<JournalContent> {
      const tx = db.transaction(['transactions', 'state'])
      const steps = tx.objectStore('transactions').index('blueprintGuid')
      const rows: unknown[] = await steps.getAll(blueprintGuid)
      stored = new Set(await steps.getAllKeys(blueprintGuid))
      const state: unknown = await tx.objectStore('state').get(blueprintGuid)
      if (!rows.every(isTransaction)) throw new Error('The stored steps are damaged')
      const transactions = rows.toSorted((one, other) => one.timestamp - other.timestamp)
      const last = transactions.length - 1
      // If two windows have written, the index of one says nothing about the steps of both.
      const isKnown = isObject(state) && state.count === rows.length && Number.isInteger(state.currentIndex)
      const index = isKnown ? Number(state.currentIndex) : last
      return { transactions, currentIndex: Math.max(-1, Math.min(index, last)) }
    },

    /** Writes new steps, since steps never change. It commits at once: the page may be gone before an answer. */
    async write({ transactions, currentIndex }: JournalContent): Promise<void> {
      const tx = db.transaction(['transactions', 'state'], 'readwrite')
      const steps = tx.objectStore('transactions')
      const before = stored
      const kept = (stored = new Set(transactions.map(({ id }) => id)))
      const state = { blueprintGuid, count: kept.size, currentIndex, lastUpdated: Date.now() }
      const written = [
        ...[...before].filter((id) => !kept.has(id)).map((id) => steps.delete(id)),
        ...transactions.filter(({ id }) => !before.has(id)).map((step) => steps.put({ ...plain(step), blueprintGuid })),
        tx.objectStore('state').put(state),
      ]
      tx.commit()
      await Promise.all([...written, tx.done])
    },

    close: () => db.close(),
  }
}

export type RevisionDb = Awaited<ReturnType<typeof openRevisionDb>>

/** A plain copy, since the database refuses values that a component may have wrapped. */
const plain = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T

export function isTransaction(row: unknown): row is RevisionTransaction {
  if (!isObject(row) || typeof row.description !== 'string' || !Number.isFinite(row.timestamp)) return false
  return Array.isArray(row.operations) && row.operations.every(isOperation)
}
