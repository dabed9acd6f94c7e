import type { Cluster } from '../cluster'
import type { Usergroup } from '../resources/session'
import type { User } from '../resources/users'
import { PERMISSIONS, type Permission } from '../rights'
import { DAY, HOUR, MINUTE } from '../store'

const ALL = Object.keys(PERMISSIONS) as Permission[]
const DEVELOPER: Permission[] = [
  'setting_blueprint_view_all',
  'setting_edit_blueprints',
  'setting_activate_blueprints',
  'setting_system_settings',
  'setting_redis_keys',
  'system_cluster_stats',
]
const EDITING: Permission[] = ['setting_edit_blueprints']
const SAVING_DEVELOPER: Permission[] = [...DEVELOPER, 'setting_save_blueprints', 'setting_remove_blueprints']

interface Person extends Omit<User, 'settings' | 'last_activity' | 'email'> {
  may?: Permission[]
}

const admin = { permissions_group: 'admin', custom_scopes: ['*'] }
const developer = { permissions_group: 'developer', custom_scopes: ['*'] }
const employee = { permissions_group: 'employee' }
const helper = { permissions_group: 'employee', custom_scopes: ['node_settings_view'] }
const visitor = { permissions_group: 'user', custom_scopes: [] }

/** The users, with the seconds since their last activity; null for somebody who never came. */
const PEOPLE: readonly [number | null, Person][] = [
  [0, { username: 'demo', firstname: 'Robin', lastname: 'Vale', ...admin, may: ALL }],
  [2 * MINUTE, { username: 'ines', firstname: 'Ines', lastname: 'Duarte', ...developer, may: DEVELOPER }],
  [3 * HOUR, { username: 'tomas', firstname: 'Tomas', lastname: 'Lindqvist', ...developer, may: SAVING_DEVELOPER }],
  [DAY, { username: 'mira', firstname: 'Mira', lastname: 'Okafor', ...employee, custom_scopes: ['orders_view'] }],
  [5 * DAY, { username: 'otto', firstname: 'Otto', lastname: 'Brandt', ...visitor }],
  [40 * MINUTE, { username: 'warehouse', firstname: 'Warehouse', lastname: 'Desk', custom_scopes: ['stock_view'] }],
  [2 * DAY, { username: 'finance', lastname: 'Finance', ...employee, custom_scopes: ['invoices_view'] }],
  [9 * DAY, { username: 'lena', firstname: 'Lena', lastname: 'Haas', ...visitor, may: ['allow_passwordless_login'] }],
  [null, { username: 'sam', firstname: 'Sam', lastname: 'Whitlock', ...employee, custom_scopes: [] }],
  [30 * DAY, { username: 'yara', firstname: 'Yara', lastname: 'Benali', ...developer, may: EDITING }],
  [12 * DAY, { username: 'piet', firstname: 'Piet', lastname: 'van Dam', ...visitor, may: ['allow_login_as_user'] }],
  [60 * DAY, { username: 'support', firstname: 'Kelm', lastname: 'Support', ...helper }],
]

export function seedUsers({ store, users }: Cluster): void {
  const guids = new Map<string, string>()
  PEOPLE.forEach(([seen, { may = [], ...person }], i) => {
    const settings = may.map((key) => ({ key, value: 'on' }))
    const fields: User = { ...person, email: `${person.username}@haldenmoss.example`, settings }
    if (seen !== null) fields.last_activity = store.ago(seen)
    guids.set(person.username, users.seed(fields, { created: store.ago((400 - 20 * i) * DAY) })._meta.guid)
  })

  const groups = store.collection<Usergroup>('usergroups')
  groups.seed({ name: 'Order desk', scope: ['orders_view', 'orders_edit'], user_guids: [guids.get('mira')!] })
  groups.seed({ name: 'Visitors', user_guids: [guids.get('otto')!] })
  // Two of them left the company.
  const left = ['aron', 'bea'].map((name) => store.random(name).guid())
  const stock = ['warehouse', 'sam'].map((name) => guids.get(name)!)
  groups.seed({ name: 'Stock takers', scope: ['stock_view'], user_guids: [stock[0]!, ...left, stock[1]!] })

  store.collection('twofactorauth').seed({ user_guid: guids.get('demo'), type: 'totp', name: 'Authenticator' })
}
