import { ApiError } from '../errors'
import { hasPermission, type UserRecord } from '../rights'
import { recordIn, type Routes } from '../routes'
import type { Documents } from '../running/documents'
import type { Store } from '../store'
import type { Storage } from './storages'

const PROTECTED = { reason: 'protect_developer_read' }

/** Reading the documents of storages, and their history. */
export function documentRoutes(store: Store, documents: Documents): Routes {
  const storages = store.collection<Storage>('storages')

  function storageFor(user: UserRecord, name?: string) {
    const storage = storages.all().find((one) => one.name === name)
    if (!storage) throw new ApiError('DOCUMENT_NOT_FOUND')
    const isMasked = storage.options?.protect_developer_read === true && !hasPermission(user, 'is_root_user')
    return { ...storage, isMasked }
  }

  return {
    'POST _system/storages/:name/documents/search': (call) => {
      const { name, isMasked } = storageFor(call.user, call.params.name)
      const body = recordIn(call)
      if (!isMasked) return documents.search(name, body)
      // Whoever may not read the documents may count them.
      if (!body.include_hits && !body.count && !body.aggs) throw new ApiError('INSUFFICIENT_PERMISSIONS', PROTECTED)
      const answer = documents.search(name, body)
      return body.include_hits && !body.count ? { ...(answer as object), results: [], masked: true } : answer
    },
    'GET _system/storages/:name/documents/:guid/revisions': ({ user, params, query }) => {
      const { name, options, isMasked } = storageFor(user, params.name)
      if (isMasked) throw new ApiError('INSUFFICIENT_PERMISSIONS', PROTECTED)
      if (!options?.revisions) throw new ApiError('REVISIONS_DISABLED')
      const revisions = documents.revisions(name, params.guid!)
      const isThere = query.include_removed ? revisions.length > 0 : documents.find(name, params.guid!)
      if (!isThere) throw new ApiError('DOCUMENT_NOT_FOUND')
      return revisions
    },
  }
}
