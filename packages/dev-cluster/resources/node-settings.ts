import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { recordIn, type Resource } from '../routes'
import type { Store } from '../store'
import type { User } from './users'

export type NodeSettings = Record<string, string>

const collectionOf = (store: Store) => store.collection<NodeSettings>('node_settings')

/** The settings of the nodes. The whole map is one record. */
export function nodeSettingsOf(store: Store): NodeSettings {
  const { _meta, ...settings } = collectionOf(store).all()[0] ?? { _meta: null }
  return settings as NodeSettings
}

export const nodeSettings: Resource = ({ store }) => {
  const records = collectionOf(store)
  return {
    'GET _system/node_settings': ({ user }) => {
      requirePermission(user, 'manage_node_settings')
      return nodeSettingsOf(store)
    },
    'GET _system/node_setting_keys': ({ user }) => {
      requirePermission(user, 'manage_node_settings')
      return Object.keys(nodeSettingsOf(store))
    },
    'POST _system/node_settings': (call) => {
      requirePermission(call.user, 'manage_node_settings')
      const { settings } = recordIn(call)
      if (typeof settings !== 'object' || !settings) throw new ApiError('INVALID_BODY', { fields: ['settings'] })
      records.replace(records.all()[0]!._meta.guid, settings as NodeSettings)
      return nodeSettingsOf(store)
    },
    'POST _system/loginnotify/test': (call) => {
      requirePermission(call.user, 'manage_node_settings')
      const to = recordIn(call).to || (call.user as User).email
      if (!to) throw new ApiError('EMAIL_ADDRESS_MISSING', { fields: ['to'] })
      return { to }
    },
  }
}
