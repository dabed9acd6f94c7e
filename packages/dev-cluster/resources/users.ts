import { renameAuthor } from '../blueprints/drafts'
import type { Block } from '../blueprints/records'
import { ApiError } from '../errors'
import { hasPermission, requirePermission, type UserRecord } from '../rights'
import { collection, type Resource } from '../routes'
import { audit, auditUser } from './audit'

export type User = Omit<UserRecord, '_meta'> & {
  email?: string
  phone?: string
  language?: string
  last_activity?: number
}

const SHORTEST_PASSWORD = 8

export const users: Resource = ({ store, users: records }) => ({
  ...collection<User>({
    path: 'users',
    records,
    writes: 'setting_manage_users',
    unique: { field: 'username', code: 'USERNAME_TAKEN' },
    accept(fields, call, before) {
      // Any password opens this cluster, so none is kept.
      const { password, ...user } = fields as User & { password?: unknown }
      if (!user.username) throw new ApiError('INVALID_BODY', { fields: ['username'] })
      if (password !== undefined && String(password).length < SHORTEST_PASSWORD) {
        throw new ApiError('PASSWORD_TOO_SHORT', { fields: ['password'] })
      }
      const isPromoted = ADMINS.some((isOne) => isOne(user) && !(before && isOne(before)))
      if (isPromoted) requirePermission(call.user, 'is_root_user')
      return user
    },
    removing(user, call) {
      if (user._meta.guid === call.user._meta.guid) throw new ApiError('CANNOT_REMOVE_SELF')
    },
    wrote({ user }, after, before) {
      auditUser(store, user, after, before)
      if (!after || !before || after.username === before.username) return
      renameAuthor(store.collection<Block>('blueprintactions'), before.username, after.username)
    },
  }),
  ...collection({ path: '_system/users', records, calls: ['search'] }),
  'POST users/:guid/reset-login-attempts': ({ user, params }) => {
    requirePermission(user, 'setting_manage_users')
    const { username } = records.get(params.guid!)
    audit(store, user, 'reset_user_login_attempts', { username })
    return { total_ips_cleared: 0 }
  },
})

/** The two ways to be an admin. Neither brings the other. */
const ADMINS: readonly ((user: User) => boolean)[] = [
  (user) => user.permissions_group === 'admin',
  (user) => hasPermission({ ...user, _meta: { guid: '' } }, 'is_root_user'),
]
