// The draft of the user form, and the rules between its parts. Nothing here knows the page or the cluster.

import { newerValues, type NewerValue } from '#components/form/ask-to-replace'
import { layOver } from '#components/form/lay-over'
import { setFields, type Mutation } from '#components/form/mutations'
import { listOf, type Row } from '#components/format/row'
import { isObject, textOf } from '#libs/values'
import { GROUPS, PERMISSION_KEYS, SECTIONS, type PermissionField, type PermissionRow } from './permissions'

/** The record as the inputs change it. */
export interface WorkingUser extends Row {
  username?: string
  password?: string
  firstname?: string
  lastname?: string
  email?: string
  language?: string
  custom_scopes?: string[]
}

export interface UserDraft extends Record<PermissionField, boolean> {
  user: WorkingUser
  permissions_group: string
  /** The scope "*". It moves into the record's scopes when the form is saved. */
  is_root: boolean
  passwordrepeat?: string
}

const WILDCARD = '*'
export const SHORTEST_PASSWORD = 8
const FIELDS = Object.keys(PERMISSION_KEYS) as PermissionField[]

const permissions = (isOn: (field: PermissionField) => boolean) =>
  Object.fromEntries(FIELDS.map((field) => [field, isOn(field)])) as Record<PermissionField, boolean>

export function draftOf(record: Row): UserDraft {
  const { password: _, ...user } = record
  const granted = new Set(listOf(record.settings).map((one) => isObject(one) && one.value === 'on' && one.key))
  const scopes = listOf(record.custom_scopes).map(textOf)
  return {
    ...permissions((field) => granted.has(PERMISSION_KEYS[field])),
    user: { ...user, custom_scopes: scopes.length > 0 ? scopes : [''] },
    permissions_group: textOf(record.permissions_group) || 'user',
    is_root: scopes.includes(WILDCARD),
  }
}

export const newDraft = (): UserDraft => draftOf({})

const TEXTS = ['username', 'firstname', 'lastname', 'email', 'language', 'password'] as const

/** The fields that are compared to find changes. A text that was typed and taken back is none, nor is a blank scope. */
export function collectFormState(draft: UserDraft) {
  const { user, passwordrepeat: _, ...state } = draft
  const texts = Object.fromEntries(TEXTS.map((name) => [name, textOf(user[name])]))
  return { ...(texts as Record<(typeof TEXTS)[number], string>), ...state, custom_scopes: scopesOf(user) }
}
export type FormState = ReturnType<typeof collectFormState>

// ---- Permissions

export interface ShownRow extends PermissionRow {
  isLocked: boolean
  isOn: boolean
}

/** The sections of permissions for the draft's group and rights. */
export function permissionSections(draft: UserDraft) {
  return SECTIONS.map(({ title, description, isGrantedToAdmins, rows }) => {
    const isLocked = isGrantedToAdmins && draft.is_root_user
    const shown = rows
      .filter(({ groups }) => !groups || groups.includes(draft.permissions_group))
      .map((row): ShownRow => ({ ...row, isLocked, isOn: isLocked || draft[row.field] }))
    const count = shown.filter(({ isOn }) => isOn).length
    const summary = isLocked ? 'All granted by Cluster Admin' : `${count} of ${shown.length} enabled`
    return { title, description, summary, rows: shown }
  }).filter(({ rows }) => rows.length > 0)
}

/** The rights that were left in each group, by draft. They are dropped when a right is switched by hand. */
const rightsLeft = new WeakMap<UserDraft, Map<string, Partial<UserDraft>>>()

export function setPermission(draft: UserDraft, { field, isLocked }: ShownRow, value: boolean): void {
  if (isLocked) return
  rightsLeft.delete(draft)
  draft[field] = value
  if (field === 'is_root_user') toggleAll(draft, value)
  const isStaging = field === 'allow_blueprints_edit' || field === 'allow_blueprints_save'
  // A user who saves into production also edits, and needs every page for it.
  if (isStaging && draft.allow_blueprints_save) draft.allow_blueprints_edit = draft.is_root = true
}

const LEFT_ALONE = new Set<PermissionField>(['is_root_user', 'setting_manage_components', 'setting_user_activity_view'])
const ALWAYS_OFF = new Set<PermissionField>(['setting_allow_login_as_user', 'setting_allow_passwordless_login'])

export function toggleAll(draft: UserDraft, value: boolean): void {
  draft.is_root = value
  setWildcardScope(draft, value)
  for (const field of FIELDS) if (!LEFT_ALONE.has(field)) draft[field] = value && !ALWAYS_OFF.has(field)
}

/**
 * Chooses a group, which brings its usual rights. Back in an earlier group the rights are as they were there: the arrow
 * keys lead through all groups, and a mere look has changed nothing.
 */
export function choosePermissionsGroup(draft: UserDraft, group: string): void {
  if (draft.permissions_group === group) return
  const left = rightsLeft.get(draft) ?? new Map<string, Partial<UserDraft>>()
  rightsLeft.set(draft, left)
  left.set(draft.permissions_group, { ...permissions((field) => draft[field]), is_root: draft.is_root })
  draft.permissions_group = group
  toggleAll(draft, group === 'admin')
  const before = left.get(group)
  if (!before) return
  Object.assign(draft, before)
  setWildcardScope(draft, draft.is_root)
}

// ---- Scopes

function withWildcard<Scope>(scopes: readonly (Scope | string)[], value: boolean): (Scope | string)[] {
  if (!value) return scopes.filter((scope) => scope !== WILDCARD)
  return scopes.includes(WILDCARD) ? [...scopes] : [...scopes, WILDCARD]
}

export function setWildcardScope({ user }: UserDraft, value: boolean): void {
  user.custom_scopes = withWildcard(user.custom_scopes ?? [], value)
}

export const addScope = ({ user }: UserDraft): void => void (user.custom_scopes = [...(user.custom_scopes ?? []), ''])

export function deleteScope({ user }: UserDraft, index: number): void {
  const left = (user.custom_scopes ?? []).filter((_, at) => at !== index)
  user.custom_scopes = left.length > 0 ? left : ['']
}

// ---- Saving

const scopesOf = ({ custom_scopes = [] }: WorkingUser) => custom_scopes.filter((scope) => scope.trim())

/** Drops the scopes that were left blank, and brings the wildcard in line with its switch. */
export function tidyScopes(draft: UserDraft): void {
  draft.user.custom_scopes = scopesOf(draft.user)
  setWildcardScope(draft, draft.is_root)
}

export function invalidInputs({ user, passwordrepeat }: UserDraft): string[] {
  const { username, password, firstname, lastname } = user
  const isWrong = {
    username: !username,
    password: Boolean(password) && password!.length < SHORTEST_PASSWORD,
    passwordrepeat: Boolean(password) && password !== passwordrepeat,
    firstname: !firstname,
    lastname: !lastname,
  }
  return Object.entries(isWrong)
    .filter(([, wrong]) => wrong)
    .map(([name]) => name)
}

/** The settings for those of the rights that are on. */
const settingsOf = (state: Partial<FormState>, fields = FIELDS) =>
  fields.filter((field) => state[field]).map((field) => ({ key: PERMISSION_KEYS[field], value: 'on' }))

export function newUserOf(draft: UserDraft): object {
  const { password, ...user } = draft.user
  const { permissions_group } = draft
  return { ...user, ...(password && { password }), permissions_group, settings: settingsOf(draft) }
}

/**
 * The changes, with everything that they decide. A group, or Cluster Admin, brings a whole set of rights. That includes
 * rights that stood like that before, as a colleague may have switched them since.
 */
function decidedBy(changed: Partial<FormState>, before: FormState): Partial<FormState> {
  if (!('permissions_group' in changed || 'is_root_user' in changed)) return changed
  const state = { ...before, ...changed }
  const set = FIELDS.filter((field) => !LEFT_ALONE.has(field) || (field === 'is_root_user' && !state.is_root_user))
  return { ...changed, is_root: state.is_root, ...Object.fromEntries(set.map((field) => [field, state[field]])) }
}

/** The update of a user whom colleagues may have changed. The cluster takes scopes and rights as whole lists. */
export function updateOf(changed: Partial<FormState>, before: FormState) {
  const decided = decidedBy(changed, before)
  const switched = FIELDS.filter((field) => field in decided)
  const keys = new Set<unknown>(switched.map((field) => PERMISSION_KEYS[field]))

  return {
    mutationsOver(stored: Row): Mutation[] {
      const fields: Row = {}
      for (const name of [...TEXTS, 'permissions_group'] as const) if (name in changed) fields[name] = changed[name]
      const { custom_scopes = before.custom_scopes, is_root } = decided
      if (changed.custom_scopes || is_root !== undefined) {
        const scopes = layOver(listOf(stored.custom_scopes), before.custom_scopes, custom_scopes)
        fields.custom_scopes = is_root === undefined ? scopes : withWildcard(scopes, is_root)
      }
      if (switched.length > 0) {
        const others = listOf(stored.settings).filter((one) => !keys.has(isObject(one) ? one.key : one))
        fields.settings = [...others, ...settingsOf(decided, switched)]
      }
      return setFields(fields)
    },
    /** The newer values of colleagues that this update would replace, since the user was read, or since `seen`. */
    newerIn(stored: Row, seen?: Row): NewerValue[] {
      const [now, last] = [stateOf(stored), seen ? stateOf(seen) : before]
      const rights = [true, false].flatMap((value) => {
        const labels = Object.entries(RIGHTS).filter(([name]) => {
          const field = name as keyof typeof RIGHTS
          return field in decided && decided[field] !== value && now[field] === value && last[field] !== value
        })
        const label = labels.map(([, text]) => text).join(', ')
        return label ? { label, value: value ? 'Yes' : 'No' } : []
      })
      return [...newerValues(LABELS, now, last, changed, { permissions_group: GROUPS }), ...rights]
    },
  }
}

const stateOf = (record: Row) => collectFormState(draftOf(record))

const LABELS = {
  username: 'Username',
  firstname: 'First name',
  lastname: 'Last name',
  email: 'Email',
  language: 'Default UI language',
  permissions_group: 'Group',
}
const RIGHTS = {
  ...(Object.fromEntries(SECTIONS.flatMap(({ rows }) => rows.map(({ field, label }) => [field, label]))) as Record<
    PermissionRow['field'],
    string
  >),
  setting_manage_oauth: 'Manage OAuth',
}
