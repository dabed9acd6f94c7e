import { collection, type Resource } from '../routes'

/** A stretch of time in which somebody worked without a longer pause. Times are unix seconds. */
export interface Activity {
  user_guid: string
  firstname?: string
  lastname?: string
  first_activity_at: number
  last_activity_at: number
  total_duration_seconds: number
}

export const userActivity: Resource = ({ store }) =>
  collection({
    path: '_system/user-activity',
    records: store.collection('user_activity'),
    reads: 'setting_user_activity_view',
    calls: ['search'],
  })
