/*
 * Serves the cluster's settings and hides the values of secure ones in ordinary answers. The plain
 * value of a secure setting is given by a route of its own, which needs a right and leaves an
 * audit entry.
 */
import { ApiError } from '../errors'
import { personOf, requirePermission } from '../rights'
import { collection, recordIn, type Resource } from '../routes'
import { audit } from './audit'

export interface Setting {
  label: string
  value: string
  description?: string
  is_secure?: boolean
  /** Only used by test runs. Always set, since pages search for settings in which it is false. */
  simulating: boolean
}

const HIDDEN = '••••••'

/** The cluster's own settings, which blocks read by their labels. */
export const settings: Resource = ({ store }) => {
  const path = '_system/system_key_value'
  const records = store.collection<Setting>('system_key_value', {
    revisions: true,
    // Names the secret fields record by record, so the same field is open in one setting and
    // secret in another.
    secrets: ({ is_secure }) => (is_secure ? ['value'] : []),
  })
  // Returns a copy for secure settings, so the stored value is not overwritten by the dots.
  const show = (setting: Setting): Setting => (setting.is_secure ? { ...setting, value: HIDDEN } : setting)

  return {
    ...collection<Setting>({ path, records, calls: ['search', 'get'], show }),
    [`GET ${path}/:guid/secure`]: ({ user, params }) => {
      requirePermission(user, 'setting_system_settings')
      const setting = records.get(params.guid!)
      if (setting.is_secure) audit(store, user, 'view_secure', { label: setting.label })
      return setting
    },
    [`GET ${path}/:guid/revisions`]: ({ params }) => records.revisions(params.guid!),
    'PUT settings': (call) => {
      requirePermission(call.user, 'setting_system_settings')
      const { _meta, ...sent } = recordIn(call) as Partial<Setting> & { _meta?: { guid?: string } }
      // A label may exist twice, once for test runs and once for real ones, so both fields
      // identify a setting.
      const isIt = (one: Setting) => one.label === sent.label && one.simulating === (sent.simulating ?? false)
      const before = _meta?.guid ? records.get(_meta.guid) : records.all().find(isIt)
      // Later spreads win: defaults, then what is stored, then what was sent. Sending a label and
      // a description keeps the stored value.
      const after = { value: '', simulating: false, ...before, ...sent }
      if (!after.label) throw new ApiError('INVALID_BODY', { fields: ['label'] })
      const setting = { ...after, label: after.label }
      if (!before) audit(store, call.user, 'created', { label: setting.label })
      return show(
        before ? records.replace(before._meta.guid, setting, { by: personOf(call.user) }) : records.create(setting),
      )
    },
    'DELETE settings/:guid': ({ user, params }) => {
      requirePermission(user, 'setting_system_settings')
      // Written before the removal, while the label can still be read.
      audit(store, user, 'removed', { label: records.get(params.guid!).label })
      records.remove(params.guid!)
    },
  }
}
