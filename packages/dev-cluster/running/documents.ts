// The documents in the cluster's storages. The first ones are worked out when somebody asks for them; only what runs
// write is kept.

import { randomUUID } from 'node:crypto'
import type { Storage } from '../resources/storages'
import { search } from '../search'
import { firstDocuments } from '../seed/documents'
import type { Fields, Store, Stored } from '../store'
import { createRandom } from '../store/random'

export type Document = Stored<Fields>

export interface Documents {
  /** In order of creation. */
  all(storage: string): readonly Document[]
  find(storage: string, guid: string): Document | undefined
  search(storage: string, body: unknown): unknown
  /** A document as it would be stored: the fields over those of the document that has their guid, else a new one. */
  draft(storage: string, fields: Fields): Document
  store(document: Document): void
  remove(document: Document): void
}

export function createDocuments(store: Store): Documents {
  const written = store.collection('storage_documents')
  const storages = store.collection<Storage>('storages')
  const first = new Map<string, ReadonlyMap<string, Document>>()
  const merged = new Map<string, { from: readonly Document[]; all: readonly Document[] }>()
  const fresh = createRandom(randomUUID())

  function firstOf(storage: string): ReadonlyMap<string, Document> {
    const known = first.get(storage) ?? new Map(firstDocuments(store, storage).map((one) => [one._meta.guid, one]))
    first.set(storage, known)
    return known
  }

  function count(name: string, more: number): void {
    const storage = storages.all().find((one) => one.name === name)
    if (storage) storages.replace(storage._meta.guid, { ...storage, doc_count: (storage.doc_count ?? 0) + more })
  }

  const documents: Documents = {
    all(storage) {
      const from = written.all()
      const known = merged.get(storage)
      if (known?.from === from) return known.all
      const own = from.filter(({ _meta }) => _meta.storage === storage)
      const changed = new Set(own.map(({ _meta }) => _meta.guid))
      const kept = [...firstOf(storage).values()].filter(({ _meta }) => !changed.has(_meta.guid))
      const all = [...kept, ...own.filter(({ _meta }) => _meta.removed === 0)]
      merged.set(storage, { from, all })
      return all
    },
    find(storage, guid) {
      const own = written.find(guid)
      if (!own) return firstOf(storage).get(guid)
      return own._meta.storage === storage && own._meta.removed === 0 ? own : undefined
    },
    search: (storage, body) => search(documents.all(storage), body),
    draft(storage, { _meta, ...fields }) {
      const before = documents.find(storage, String((_meta as Partial<Document['_meta']> | undefined)?.guid ?? ''))
      const updated = store.seconds()
      const meta = before?._meta ?? { guid: fresh.guid(), created: updated, removed: 0, entity: 1, storage }
      return { ...before, ...fields, _meta: { ...meta, updated, update_hash: fresh.hex(32) } }
    },
    store({ _meta, ...fields }) {
      if (!documents.find(_meta.storage, _meta.guid)) count(_meta.storage, 1)
      written.seed(fields, _meta)
    },
    remove({ _meta }) {
      written.seed({}, { ..._meta, removed: store.seconds() })
      count(_meta.storage, -1)
    },
  }
  return documents
}
