import { collection, type Resource } from '../routes'

/** Something odd that the cluster noticed in its running blueprints. */
export interface Hint {
  warning_type: string
  count: number
  action_guid?: string
  function_guid?: string
  /** JSON text */
  payload?: string
}

/** A resolved hint stays readable. */
export const hints: Resource = ({ store }) =>
  collection<Hint>({
    path: '_system/hints',
    records: store.collection('hints', { marksRemoved: true }),
    calls: ['search', 'get', 'delete'],
  })
