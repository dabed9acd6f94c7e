import { firstDocuments } from '../seed/documents'
import type { Store, Stored } from '../store'

/** A field as the search index of a storage knows it. */
interface IndexedField {
  name: string
  type: 'text' | 'number' | 'boolean' | 'date'
}

/** Enough documents to meet every field. */
const LOOKED_AT = 40
const TIME = /(?:_at|^_meta\.(?:created|updated|removed|expiry))$/

function* fieldsIn(value: unknown, name = ''): Generator<IndexedField> {
  if (Array.isArray(value)) {
    for (const entry of value) yield* fieldsIn(entry, name)
  } else if (typeof value === 'object' && value !== null) {
    for (const [key, inner] of Object.entries(value)) yield* fieldsIn(inner, name ? `${name}.${key}` : key)
  } else if (typeof value === 'number') yield { name, type: TIME.test(name) ? 'date' : 'number' }
  else if (typeof value === 'boolean') yield { name, type: 'boolean' }
  else if (typeof value === 'string') yield { name, type: 'text' }
}

const unique = (fields: readonly IndexedField[]) => [...new Map(fields.map((one) => [one.name, one])).values()]

/** Tells the fields that the documents of a storage have. */
export function createMapping(store: Store): (storage: string) => IndexedField[] {
  const written = store.collection('storage_documents')
  const first = new Map<string, IndexedField[]>()
  let from: readonly Stored[] = []
  let all = new Map<string, IndexedField[]>()

  return (storage) => {
    if (from !== written.all()) all = new Map()
    from = written.all()
    const known = all.get(storage)
    if (known) return known
    const begun =
      first.get(storage) ?? unique(firstDocuments(store, storage, LOOKED_AT).flatMap((one) => [...fieldsIn(one)]))
    first.set(storage, begun)
    const own = from.filter(({ _meta }) => _meta.storage === storage).flatMap((one) => [...fieldsIn(one)])
    const fields = unique([...begun, ...own])
    all.set(storage, fields)
    return fields
  }
}
