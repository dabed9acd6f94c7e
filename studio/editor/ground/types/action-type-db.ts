import { isObject } from '#libs/values'
import { openDB, type DBSchema } from 'idb'
import { readType, storedType, type NamedType } from '../../model/read-type'

interface StoredType {
  type: string
  data: NamedType
  updateHash: string | null
  group: string
  deprecated: boolean
  /** Unix time in seconds. */
  lastAccess: number
}

interface ActionTypeSchema extends DBSchema {
  actionTypes: {
    key: string
    value: StoredType
    indexes: { group: string; deprecated: string; lastAccess: number }
  }
}

const KEPT_SECONDS = 14 * 60 * 60
const now = () => Math.floor(Date.now() / 1000)

/** The block types of one cluster in this browser. Those that no window uses for 14 hours are removed. */
export async function openActionTypeDb(host: string) {
  const db = await openDB<ActionTypeSchema>(`action-types-db-${host.toLowerCase() || '_nohost'}`, 1, {
    upgrade(opened) {
      const store = opened.createObjectStore('actionTypes', { keyPath: 'type' })
      for (const index of ['group', 'deprecated', 'lastAccess'] as const) store.createIndex(index, index)
    },
    blocking: () => db.close(),
  })

  return {
    async all(): Promise<NamedType[]> {
      const tx = db.transaction('actionTypes', 'readwrite')
      const unused = IDBKeyRange.upperBound(now() - KEPT_SECONDS)
      for await (const entry of tx.store.index('lastAccess').iterate(unused)) void entry.delete()
      const rows: unknown[] = await tx.store.getAll()
      return rows.flatMap((row) => (isObject(row) && readType(row.data)) || [])
    },

    /** Stores types, and notes that they are in use. */
    async put(definitions: readonly NamedType[]): Promise<void> {
      const tx = db.transaction('actionTypes', 'readwrite')
      const rows = definitions.map((data) => tx.store.put(toRow(data)))
      await Promise.all([...rows, tx.done])
    },

    async clear(): Promise<void> {
      await db.clear('actionTypes')
    },

    close: (): void => db.close(),
  }
}

export type ActionTypeDb = Awaited<ReturnType<typeof openActionTypeDb>>

const toRow = (data: NamedType): StoredType => ({
  type: data.type,
  data: storedType(data),
  updateHash: data._meta?.update_hash ?? null,
  group: data.group ?? '',
  deprecated: data.deprecated ?? false,
  lastAccess: now(),
})
