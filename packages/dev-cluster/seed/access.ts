import type { Cluster } from '../cluster'
import type { Activity } from '../resources/user-activity'
import { DAY, HOUR, MINUTE } from '../store'

const SIGN_IN_RULES = [
  { name: 'Office', requires_two_factor: false, expiry_seconds: 14 * DAY, ip_whitelist: ['10.0.2.0', '10.0.2.1'] },
  { name: 'Remote work', requires_two_factor: true, expiry_seconds: DAY, inactivity_seconds: 2 * HOUR },
  // Older rules hold a single address as text.
  { name: 'Warehouse scanners', ip_whitelist: '10.0.4.9', skip_two_factor_ips: ['10.0.4.9'] },
]

const YEAR = 365 * DAY

const METHODS = [
  { type: 'carrier', client_id: 'kelm-carrier-2291', scopes: ['orders_view', 'stock_view'], oauth_scopes: 'labels' },
  { type: 'kelm', host: 'partner.kelm.example', client_id: '7c1f-halden', scopes: [''] },
  { type: 'apple', client_id: 'example.haldenmoss.app', team_id: 'HM42TEAM7' },
]

/** How people and programs sign in, and who was there when. */
export function seedAccess({ store, users }: Cluster): void {
  const created = store.ago(180 * DAY)
  for (const rules of SIGN_IN_RULES) {
    store.collection('authentication_groups').seed({ type: 'password', ...rules }, { created })
  }
  const clients = store.collection('oauth_clients')
  clients.seed({ name: 'Customer app', redirect_url: 'https://app.haldenmoss.example/signed-in' }, { created })
  const trial = { name: 'Route planner (trial)', redirect_url: 'https://routes.example/oauth/callback' }
  clients.seed({ ...trial, expiry: store.ago(-YEAR) }, { created: store.ago(2 * HOUR) })
  for (const method of METHODS) store.collection('oauth_applications').seed(method, { created })

  const random = store.random('user activity')
  const activities = store.collection<Activity>('user_activity')
  users.all().forEach(({ _meta, firstname, lastname, last_activity }, i) => {
    if (last_activity === undefined) return
    for (let end = last_activity, left = 24 - 2 * i; left > 0; left--) {
      const length = random.int(3 * MINUTE, 4 * HOUR)
      const person = { user_guid: _meta.guid, firstname, lastname }
      const times = { first_activity_at: end - length, last_activity_at: end }
      // Pauses don't count.
      const total_duration_seconds = Math.round(length * 0.8)
      activities.seed({ ...person, ...times, total_duration_seconds }, { created: end - length })
      end -= length + random.int(HOUR, 2 * DAY)
    }
  })
}
