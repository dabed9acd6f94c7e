import { isObject } from '#libs/values'
import { deleteDB, openDB, type DBSchema } from 'idb'
import type { JournalContent, RevisionOperation, RevisionTransaction } from './journal'

interface RevisionSchema extends DBSchema {
  transactions: {
    key: string
    value: RevisionTransaction & { blueprintGuid: string }
    indexes: { blueprintGuid: string; timestamp: number }
  }
  state: { key: string; value: { blueprintGuid: string; currentIndex: number; lastUpdated: number } }
}

/** The journals of all blueprints of one cluster. What is no journal any more reads as a failure. */
export async function openRevisionDb(host: string) {
  // An earlier form, for all clusters together.
  void deleteDB('blueprint-revisions').catch(() => {})

  const db = await openDB<RevisionSchema>(`blueprint-revisions-${host.toLowerCase()}`, 2, {
    upgrade(opened) {
      for (const name of [...opened.objectStoreNames]) opened.deleteObjectStore(name)
      const transactions = opened.createObjectStore('transactions', { keyPath: 'id' })
      transactions.createIndex('blueprintGuid', 'blueprintGuid')
      transactions.createIndex('timestamp', 'timestamp')
      opened.createObjectStore('state', { keyPath: 'blueprintGuid' })
    },
    blocking: () => db.close(),
  })

  return {
    async read(blueprintGuid: string): Promise<JournalContent> {
      const tx = db.transaction(['transactions', 'state'])
      const rows: unknown[] = await tx.objectStore('transactions').index('blueprintGuid').getAll(blueprintGuid)
      const state: unknown = await tx.objectStore('state').get(blueprintGuid)
      if (!rows.every(isTransaction)) throw new Error('The stored steps are damaged')
      const transactions = rows.toSorted((one, other) => one.timestamp - other.timestamp)
      const last = transactions.length - 1
      const index = isObject(state) && Number.isInteger(state.currentIndex) ? Number(state.currentIndex) : last
      return { transactions, currentIndex: Math.max(-1, Math.min(index, last)) }
    },

    /** Steps never change: only new ones are written. */
    async write(blueprintGuid: string, { transactions, currentIndex }: JournalContent): Promise<void> {
      const tx = db.transaction(['transactions', 'state'], 'readwrite')
      const steps = tx.objectStore('transactions')
      const stored = new Set(await steps.index('blueprintGuid').getAllKeys(blueprintGuid))
      const kept = new Set(transactions.map(({ id }) => id))
      await Promise.all([
        ...[...stored].filter((id) => !kept.has(id)).map((id) => steps.delete(id)),
        ...transactions.filter(({ id }) => !stored.has(id)).map((step) => steps.put({ ...plain(step), blueprintGuid })),
        tx.objectStore('state').put({ blueprintGuid, currentIndex, lastUpdated: Date.now() }),
        tx.done,
      ])
    },

    close: () => db.close(),
  }
}

export type RevisionDb = Awaited<ReturnType<typeof openRevisionDb>>

/** The database refuses what a component may have wrapped. */
const plain = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T

function isTransaction(row: unknown): row is RevisionTransaction {
  if (!isObject(row) || typeof row.description !== 'string' || !Number.isFinite(row.timestamp)) return false
  return Array.isArray(row.operations) && row.operations.every(isOperation)
}

function isOperation(row: unknown): row is RevisionOperation {
  if (!isObject(row) || typeof row.actionGuid !== 'string') return false
  return Array.isArray(row.changes) && row.changes.every(isChange)
}

/** Pins that are no list would take the whole canvas down. */
function isChange(row: unknown): boolean {
  if (!isObject(row) || typeof row.key !== 'string') return false
  return !/^(?:in|out)_pins$/.test(row.key) || [row.previousValue, row.newValue].every(Array.isArray)
}
