// The documents in the cluster's storages. The first ones are worked out when somebody asks for them; only what runs
// write is kept.

import { randomUUID } from 'node:crypto'
import type { Storage } from '../resources/storages'
import { search } from '../search'
import { historyOf } from '../seed/document-history'
import { firstDocuments } from '../seed/documents'
import type { Fields, Store, Stored } from '../store'
import { createRandom } from '../store/random'
import { revisionOf, type Revision } from '../store/revisions'

export type Document = Stored<Fields>

export interface Documents {
  /** In order of creation, without those that were removed. */
  all(storage: string): readonly Document[]
  find(storage: string, guid: string): Document | undefined
  /** Finds removed ones, too, if the body asks for them. */
  search(storage: string, body: unknown): unknown
  /** A document as it would be stored: the fields over those of the document that has their guid, else a new one. */
  draft(storage: string, fields: Fields): Document
  /** `by` is the guid of the blueprint that does it, here and in `remove`. */
  store(document: Document, by: string): void
  remove(document: Document, by: string): void
  /** What was done to a document, also to a removed one, the newest first. */
  revisions(storage: string, guid: string): readonly Revision[]
}

/** The documents of one storage, with and without those that were removed. */
interface Contents {
  from: readonly Document[]
  ever: readonly Document[]
  all: readonly Document[]
}

export function createDocuments(store: Store): Documents {
  const written = store.collection('storage_documents')
  const storages = store.collection<Storage>('storages')
  const first = new Map<string, ReadonlyMap<string, Document>>()
  const merged = new Map<string, Contents>()
  const fresh = createRandom(randomUUID())

  function firstOf(storage: string): ReadonlyMap<string, Document> {
    const known = first.get(storage) ?? new Map(firstDocuments(store, storage).map((one) => [one._meta.guid, one]))
    first.set(storage, known)
    return known
  }

  function contentsOf(storage: string): Contents {
    const from = written.all()
    const known = merged.get(storage)
    if (known?.from === from) return known
    const own = from.filter(({ _meta }) => _meta.storage === storage)
    const changed = new Set(own.map(({ _meta }) => _meta.guid))
    const kept = [...firstOf(storage).values()].filter(({ _meta }) => !changed.has(_meta.guid))
    const ever = [...kept, ...own]
    const contents = { from, ever, all: ever.filter(({ _meta }) => _meta.removed === 0) }
    merged.set(storage, contents)
    return contents
  }

  function write({ _meta, ...fields }: Document, action: Revision['action'], by: string): void {
    const before = documents.find(_meta.storage, _meta.guid)
    written.seed(fields, _meta)
    const storage = storages.all().find(({ name }) => name === _meta.storage)
    if (!storage) return
    const more = Number(action === 'created') - Number(action === 'removed')
    if (more) storages.replace(storage._meta.guid, { ...storage, doc_count: (storage.doc_count ?? 0) + more })
    if (!storage.options?.revisions) return
    const changes = revisionOf(before ?? {}, fields, new Set()) ?? { changes_count: 0, changes_json: '{}' }
    const user = { firstname: 'BLUEPRINT', lastname: by }
    written.addRevision(_meta.guid, { executed: store.seconds() * 1000, user, action, ...changes })
  }

  const documents: Documents = {
    all: (storage) => contentsOf(storage).all,
    find(storage, guid) {
      const found = written.find(guid) ?? firstOf(storage).get(guid)
      return found?._meta.storage === storage && found._meta.removed === 0 ? found : undefined
    },
    search: (storage, body) => search(contentsOf(storage).ever, body),
    draft(storage, { _meta, ...fields }) {
      const before = documents.find(storage, String((_meta as Partial<Document['_meta']> | undefined)?.guid ?? ''))
      const updated = store.seconds()
      const meta = before?._meta ?? { guid: fresh.guid(), created: updated, removed: 0, entity: 1, storage }
      return { ...before, ...fields, _meta: { ...meta, updated, update_hash: fresh.hex(32) } }
    },
    store(document, by) {
      const { storage, guid } = document._meta
      write(document, documents.find(storage, guid) ? 'updated' : 'created', by)
    },
    remove: (document, by) =>
      write({ ...document, _meta: { ...document._meta, removed: store.seconds() } }, 'removed', by),
    revisions(storage, guid) {
      const known = firstOf(storage).get(guid)
      return [...(written.find(guid) ? written.revisions(guid) : []), ...(known ? historyOf(store, known) : [])]
    },
  }
  return documents
}
