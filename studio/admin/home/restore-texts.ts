import { isObject, textOf } from '#libs/values'
import type { RestorePlan } from './restore-plan'

const LABELS = new Map([
  ['*', 'All access (wildcard scope)'],
  ['allow_login_as_user', 'Sign in as this user'],
  ['allow_passwordless_login', 'Passwordless sign in'],
  ['blueprints_allow_run_prod_button', 'Run blueprints in production'],
  ['is_root_user', 'Cluster Admin'],
  ['manage_usergroups', 'Manage user groups'],
  ['setting_activate_blueprints', 'Activate blueprints'],
  ['setting_blueprint_view_all', 'View all blueprints'],
  ['setting_edit_blueprints', 'Edit blueprints'],
  ['setting_manage_domains', 'Manage domains'],
  ['setting_manage_oauth', 'Manage OAuth'],
  ['setting_manage_users', 'Manage users'],
  ['setting_remove_blueprints', 'Remove blueprints'],
  ['setting_save_blueprints', 'Save blueprints'],
  ['setting_system_settings', 'System settings'],
  ['setting_system_storages', 'System storages'],
  ['storages_protected_read', 'Read protected storages'],
])

/** The name of a permission or an access scope. */
export const label = (key: string): string => LABELS.get(key) ?? key.replace(/^setting_/, '').replaceAll('_', ' ')

const REFUSALS = new Map([
  ['REVISION_TRAIL_BEHIND', 'The revision history has not caught up with the change yet. Try again in a moment.'],
  ['ALREADY_CLUSTER_ADMIN', 'This account already has Cluster Admin, so there was nothing to restore.'],
  [
    'LAST_PRIVILEGE_CHANGE_NOT_SELF',
    'Someone else changed the permissions on this account since this was proposed, so it can no longer be undone here.',
  ],
  ['OUTSIDE_REPAIR_WINDOW', 'The change is now older than the repair window and can no longer be undone here.'],
  ['RESTORE_PLAN_CHANGED', 'The account changed since this was proposed. Review the new proposal and confirm again.'],
])

export function refusalText(refusal: unknown): string {
  const { reason, error } = isObject(refusal) ? refusal : {}
  const code = textOf(reason) || textOf(error)
  return REFUSALS.get(code) ?? `The settings could not be restored${code && ` (${code})`}.`
}

/** The lists whose history has holes: those that the undo writes all the same, or those that it leaves alone. */
export function incompleteFields({ restores }: RestorePlan, written: boolean): string[] {
  const fields = [
    { name: 'Permissions', incomplete: restores?.settings_incomplete, writes: restores?.writes_settings },
    { name: 'Access scopes', incomplete: restores?.scopes_incomplete, writes: restores?.writes_scopes },
  ]
  return fields.filter(({ incomplete, writes }) => incomplete && Boolean(writes) === written).map(({ name }) => name)
}
