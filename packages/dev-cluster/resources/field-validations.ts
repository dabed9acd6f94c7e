import { ApiError } from '../errors'
import { collection, type Resource } from '../routes'
import type { Store } from '../store'

export interface FieldValidation {
  key: string
  type: 'text' | 'number'
  [rule: string]: unknown
}

const PATH = '_system/blueprintvalidation'
export const fieldValidationsOf = (store: Store) => store.collection<FieldValidation>('blueprintvalidation')

/** The rules that blocks check values with. A write names the hash of the copy that was read. */
export const fieldValidations: Resource = ({ store }) => {
  const records = fieldValidationsOf(store)
  const { [`PUT ${PATH}/:guid`]: put, ...calls } = collection<FieldValidation>({
    path: PATH,
    records,
    writes: 'setting_edit_blueprints',
    put: 'whole',
  })
  return {
    ...calls,
    [`PUT ${PATH}/:guid/:hash`](call) {
      const { guid = '', hash } = call.params
      if (records.get(guid)._meta.update_hash !== hash) throw new ApiError('DOCUMENT_HASH_MISMATCH')
      return put!(call)
    },
  }
}
