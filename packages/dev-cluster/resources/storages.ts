import { ApiError } from '../errors'
import { personOf, requirePermission, type Permission } from '../rights'
import { collection, recordIn, type Answer, type Call, type Resource } from '../routes'
import { createMapping } from '../running/mapping'
import type { Stored } from '../store'
import { audit } from './audit'

export interface Storage {
  name: string
  dynamic?: boolean
  options?: Record<string, unknown>
  doc_count?: number
  cache_hit_count?: number
  [statistic: string]: unknown
}

const PATH = '_system/storages'
const WRITES = 'setting_system_storages'

/** The places where blueprints keep their documents. The documents themselves are not here, only what is in them. */
export const storages: Resource = ({ store }) => {
  const records = store.collection<Storage>('storages')
  const fieldsOf = createMapping(store)

  const about =
    (answer: (storage: Stored<Storage>) => unknown): Answer =>
    ({ params }) =>
      answer(records.get(params.guid!))

  /** A call that changes options. */
  const changing =
    (permission: Permission, change: (options: Record<string, unknown>, call: Call) => object): Answer =>
    (call) => {
      requirePermission(call.user, permission)
      const { _meta, ...storage } = records.get(call.params.guid!)
      const options = { ...storage.options, ...change(storage.options ?? {}, call) }
      return records.replace(_meta.guid, { ...storage, options }, { by: personOf(call.user) })
    }

  const flipped = (options: Record<string, unknown>, name: string) => {
    if (options.system) throw new ApiError('STORAGE_IS_SYSTEM')
    return { [name]: !options[name] }
  }

  const maintained: Answer = ({ user, params }) => {
    requirePermission(user, WRITES)
    records.get(params.guid!)
    return {}
  }

  return {
    ...collection<Storage>({
      path: PATH,
      records,
      writes: WRITES,
      calls: ['search', 'get', 'post', 'delete'],
      unique: { field: 'name', code: 'STORAGE_ALREADY_EXISTS' },
      show: (storage) => ({ ...storage, fields: fieldsOf(storage.name) }),
      accept({ name, ...more }) {
        if (!name) throw new ApiError('INVALID_BODY', { fields: ['name'] })
        return { dynamic: true, options: {}, doc_count: 0, cache_hit_count: 0, ...more, name }
      },
      removing({ name, options, doc_count }, call) {
        if (options?.system) throw new ApiError('STORAGE_IS_SYSTEM')
        if (recordIn(call).confirm_name !== name) throw new ApiError('CONFIRM_NAME_MISMATCH')
        if (doc_count) throw new ApiError('STORAGE_NOT_EMPTY')
      },
      wrote({ user }, after, before) {
        if (after || !before) return
        const { name: storage, doc_count: documents = 0 } = before
        audit(store, user, 'removed_storage', { storage, documents, index_dropped: true })
      },
    }),
    [`GET ${PATH}/:guid/redis`]: about(({ doc_count: count = 0 }) => ({
      storage: {
        count,
        document_activity_last_minute: count % 97,
        memory_used_human: `${(1 + count / 5000).toFixed(1)}M`,
        total_keys: count + 4,
      },
    })),
    [`POST ${PATH}/:guid/revisions`]: about(({ doc_count = 0 }) => ({ count: Math.round(doc_count * 1.6) })),
    [`POST ${PATH}/:guid/revisions/toggle`]: changing(WRITES, (options) => flipped(options, 'revisions')),
    [`POST ${PATH}/:guid/revisions/update`]: changing(WRITES, (_, call) => {
      const { revisions_expiry_time } = recordIn(call)
      if (!revisions_expiry_time) throw new ApiError('INVALID_BODY', { fields: ['revisions_expiry_time'] })
      return { revisions_expiry_time }
    }),
    [`POST ${PATH}/:guid/protected_read/toggle`]: changing('is_root_user', (options) =>
      flipped(options, 'protect_developer_read'),
    ),
    [`PUT ${PATH}/:guid/reverify`]: maintained,
    [`POST ${PATH}/:guid/refresh_mapping`]: maintained,
  }
}
