import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { collection, recordIn, type Resource } from '../routes'
import type { Usergroup } from './session'

const WRITES = 'manage_usergroups'

const needsName = (fields: { name?: unknown }): void => {
  if (!fields.name) throw new ApiError('INVALID_BODY', { fields: ['name'] })
}

/** Groups of users, who get the scopes of theirs when they sign in, and the rules for signing in. */
export const usergroups: Resource = ({ store, users }) => {
  const groups = store.collection<Usergroup>('usergroups')

  function withMembers(guid: string, change: (members: readonly string[]) => string[]): void {
    const { _meta, ...group } = groups.get(guid)
    groups.replace(_meta.guid, { ...group, user_guids: change(group.user_guids) })
  }

  return {
    ...collection<Usergroup>({
      path: '_system/usergroups',
      records: groups,
      writes: WRITES,
      put: 'whole',
      show: ({ _meta, name, scope }) => ({ _meta, name, scope }),
      accept(fields, _, before) {
        needsName(fields)
        const { name, scope = [] } = fields
        if (!Array.isArray(scope)) throw new ApiError('INVALID_BODY', { fields: ['scope'] })
        return { name, scope, user_guids: before?.user_guids ?? [] }
      },
    }),
    'GET _system/usergroups/:guid/users': ({ params }) => groups.get(params.guid!).user_guids,
    'POST _system/usergroups/:guid/users/add': (call) => {
      requirePermission(call.user, WRITES)
      const { guid } = users.get(String(recordIn(call).user_guid))._meta
      withMembers(call.params.guid!, (members) => [...new Set([...members, guid])])
    },
    'DELETE _system/usergroups/:guid/users/:user': ({ user, params }) => {
      requirePermission(user, WRITES)
      withMembers(params.guid!, (members) => members.filter((member) => member !== params.user))
    },
    ...collection({
      path: '_system/authentication-groups',
      records: store.collection('authentication_groups'),
      writes: WRITES,
      put: 'whole',
      accept(fields) {
        needsName(fields)
        return fields
      },
    }),
  }
}
