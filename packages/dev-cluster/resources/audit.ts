import { SERVING_NODE } from '../logs'
import { fullName, hasPermission, requirePermission, type UserRecord } from '../rights'
import type { Resource } from '../routes'
import { HOUR, type Fields, type Store } from '../store'

/** Every event that is written down, with its category. */
export const AUDIT_EVENTS = {
  blocked_outbound_request: 'outbound',
  cluster_admin_login: 'authentication',
  created_cluster_admin: 'users',
  granted_cluster_admin: 'users',
  revoked_cluster_admin: 'users',
  created_user: 'users',
  removed_user: 'users',
  reset_user_login_attempts: 'users',
  removed_storage: 'storages',
  cleared_banned_ip: 'ip_bans',
  view_secure: 'settings_key',
  created: 'settings_key',
  removed: 'settings_key',
  modified_version: 'core',
  created_ip_range: 'local_devices',
  removed_ip_range: 'local_devices',
} as const
export type AuditEvent = keyof typeof AUDIT_EVENTS

export interface AuditLogEntry {
  event: string
  type: string
  /** Who did it; nobody where the cluster did. */
  name?: string
  username?: string
  node: string
  data?: Fields
  /** The data as JSON text, as some nodes write it. */
  payload?: string
}

/** A request that blueprints made in one hour, with how often they did. */
export interface AuditedRequest {
  method: string
  url: string
  host: string
  action_type?: string
  action_guid?: string
  blueprint_guid?: string
  count: number
  first_seen: number
  last_seen: number
  node: string
}

export const auditLog = (store: Store) => store.collection<AuditLogEntry>('auditlogs')
export const auditedRequests = (store: Store) => store.collection<AuditedRequest>('auditrequests')

/**
 * Writes down what a user did, for those who must be able to prove it later:
 *
 *   audit(store, call.user, 'removed_storage', { storage: name, documents: 0, index_dropped: true })
 *
 * The same again within the hour is counted in the entry that stands there already.
 */
export function audit(store: Store, user: UserRecord, event: AuditEvent, data: Fields): void {
  const now = store.seconds()
  const log = auditLog(store)
  const texts = JSON.stringify(data)
  const before = log.all().findLast((entry) => {
    const { count: _count, first_seen: _first, last_seen: _last, ...same } = entry.data ?? {}
    const isThisHour = Math.floor(entry._meta.created / HOUR) === Math.floor(now / HOUR)
    return isThisHour && entry.event === event && entry.username === user.username && JSON.stringify(same) === texts
  })
  if (before) {
    const count = Number(before.data!.count) + 1
    log.replace(before._meta.guid, { ...before, data: { ...before.data, count, last_seen: now } })
    return
  }
  const who = { name: fullName(user), username: user.username, node: SERVING_NODE }
  log.create({ event, type: AUDIT_EVENTS[event], ...who, data: { ...data, count: 1, first_seen: now, last_seen: now } })
}

/** Writes down when somebody gets or loses full access, or an account at all. */
export function auditUser(store: Store, by: UserRecord, after?: UserRecord, before?: UserRecord): void {
  const { _meta, username } = (after ?? before)!
  const who = { user_guid: _meta.guid, username }
  const [is_admin, was_admin] = [after, before].map((user) => user !== undefined && hasPermission(user, 'is_root_user'))
  if (!after) return audit(store, by, 'removed_user', { username })
  if (!before) audit(store, by, 'created_user', { ...who, is_admin })
  if (is_admin && !was_admin) audit(store, by, before ? 'granted_cluster_admin' : 'created_cluster_admin', who)
  if (was_admin && !is_admin) audit(store, by, 'revoked_cluster_admin', who)
}

export const auditLogs: Resource = ({ store }) => {
  const lists = { auditlogs: auditLog(store), auditrequests: auditedRequests(store) }
  const rows = Object.entries(lists).map(([name, list]) => [
    `POST _system/${name}`,
    ({ user, body }: { user: UserRecord; body: unknown }) => {
      requirePermission(user, 'is_root_user')
      return list.search(body)
    },
  ])
  return Object.fromEntries(rows)
}
