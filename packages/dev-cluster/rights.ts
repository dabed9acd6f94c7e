import { ApiError } from './errors'

export interface UserRecord {
  _meta: { guid: string }
  username: string
  firstname?: string
  lastname?: string
  name?: string
  permissions_group?: string
  custom_scopes?: string[]
  settings?: { key: string; value: unknown }[]
}

/** Every permission key of a user's `settings`, with what it guards. */
export const PERMISSIONS = {
  is_root_user: 'everything; alone: audit logs, live logs, service providers, read protection of storages',
  setting_blueprint_view_all: 'blueprints and storages of others: reading is free to every signed-in user',
  setting_edit_blueprints: 'drafts, layout, making and naming blueprints, fields, tags, templates, assets, texts',
  setting_save_blueprints: 'saving, deploying and restoring snapshots',
  blueprints_allow_run_prod_button: 'production runs',
  setting_activate_blueprints: 'switching blueprints on and off',
  setting_remove_blueprints: 'removing and restoring blueprints',
  manage_node_settings: 'reading and writing node settings',
  manage_node_upgrades: 'reading core versions, upgrades',
  setting_system_settings: 'writing settings, reading secure values',
  setting_system_storages: 'writing storages',
  setting_manage_domains: 'writing domains',
  setting_manage_oauth: 'writing OAuth clients and applications',
  setting_components_manage: 'writing React components',
  setting_redis_keys: 'writing cache keys',
  manage_local_devices: 'writing device ranges, commands to devices',
  system_cluster_stats: 'reading cluster statistics',
  setting_manage_users: 'writing users; only a Cluster Admin makes other admins',
  manage_usergroups: 'writing user groups, their members, and authentication groups',
  setting_user_activity_view: 'reading user activity',
  allow_login_as_user: 'nothing here: others may sign in as this user',
  allow_passwordless_login: 'nothing here: this user may sign in without a password',
} as const

export type Permission = keyof typeof PERMISSIONS

export function hasPermission({ settings = [] }: UserRecord, key: Permission): boolean {
  return settings.some((entry) => entry.value === 'on' && (entry.key === key || entry.key === 'is_root_user'))
}

export function requirePermission(user: UserRecord, key: Permission): void {
  if (!hasPermission(user, key)) throw new ApiError('INSUFFICIENT_PERMISSIONS', { reason: key })
}

/** What a user's token may reach: the own scopes and those of the groups, each once. "*" allows all. */
export function scopesOf(user: UserRecord, groups: readonly { scope?: string[] }[] = []): string[] {
  return [...new Set([...(user.custom_scopes ?? []), ...groups.flatMap((group) => group.scope ?? [])])]
}

/** A user as other records name one. */
export function personOf(user: UserRecord) {
  const { firstname, lastname, username, permissions_group, _meta } = user
  return { firstname, lastname, name: fullName(user), username, permissions_group, _meta }
}

export function fullName(user: UserRecord): string {
  return [user.firstname, user.lastname].filter(Boolean).join(' ') || user.username
}
