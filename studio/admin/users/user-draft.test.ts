import { describe, expect, test } from 'vitest'
import type { Row } from '#components/format/row'
import {
  addScope,
  choosePermissionsGroup,
  collectFormState,
  deleteScope,
  draftOf,
  invalidInputs,
  newDraft,
  newUserOf,
  permissionSections,
  setPermission,
  tidyScopes,
  updateOf,
  type UserDraft,
} from './user-draft'

const on = (...keys: string[]) => keys.map((key) => ({ key, value: 'on' }))
const rowsOf = (draft: UserDraft) => permissionSections(draft).flatMap(({ rows }) => rows)
const turn = (draft: UserDraft, field: string, value: boolean) =>
  setPermission(
    draft,
    rowsOf(draft).find((row) => row.field === field)!,
    value,
  )
const savedKeys = (draft: UserDraft) =>
  (newUserOf(draft) as { settings: { key: string }[] }).settings.map(({ key }) => key)

describe('reading a record', () => {
  test('only permissions that are "on" count, and the password goes', () => {
    const settings = [...on('setting_save_blueprints', 'theme'), { key: 'manage_usergroups', value: 'yes' }]
    const draft = draftOf({ username: 'ines', password: 'hash', settings, custom_scopes: ['*'] })
    expect(savedKeys(draft)).toEqual(['setting_save_blueprints'])
    expect([draft.user.password, draft.permissions_group, draft.is_root]).toEqual([undefined, 'user', true])
  })

  test('a Cluster Admin is shown all rights, and keeps the ones that were stored', () => {
    const draft = draftOf({ settings: on('is_root_user', 'manage_usergroups'), permissions_group: 'admin' })
    const components = rowsOf(draft).find(({ field }) => field === 'setting_manage_components')
    expect(components).toMatchObject({ isOn: true, isLocked: true })
    setPermission(draft, components!, false)
    expect(savedKeys(draft)).toEqual(['is_root_user', 'manage_usergroups'])
  })
})

test.each([
  ['user', 12],
  ['employee', 13],
  ['developer', 22],
  ['admin', 22],
])('%s sees %d rights', (group, count) => {
  expect(rowsOf(draftOf({ permissions_group: group }))).toHaveLength(count)
})

test('sections sum up what is on', () => {
  const draft = draftOf({ permissions_group: 'developer', settings: on('setting_edit_blueprints') })
  const summary = () => permissionSections(draft)[1]!.summary
  expect(summary()).toBe('1 of 6 enabled')
  turn(draft, 'is_root_user', true)
  expect(summary()).toBe('All granted by Cluster Admin')
})

describe('rules between the rights', () => {
  test('who saves into production also edits, and reaches every page', () => {
    const draft = draftOf({ permissions_group: 'developer' })
    turn(draft, 'allow_blueprints_save', true)
    turn(draft, 'allow_blueprints_edit', false)
    expect([draft.allow_blueprints_edit, draft.is_root, draft.user.custom_scopes]).toEqual([true, true, ['']])
    tidyScopes(draft)
    expect(draft.user.custom_scopes).toEqual(['*'])
  })

  test('a group brings its rights once, when it is chosen', () => {
    const untouched = on('setting_components_manage', 'setting_user_activity_view')
    const draft = draftOf({ permissions_group: 'user', settings: [...on('allow_login_as_user'), ...untouched] })
    choosePermissionsGroup(draft, 'admin')
    expect([savedKeys(draft).length, draft.user.custom_scopes]).toEqual([19, ['', '*']])
    expect(savedKeys(draft)).not.toContain('allow_login_as_user')
    turn(draft, 'setting_allow_login_as_user', true)
    choosePermissionsGroup(draft, 'admin')
    expect(savedKeys(draft)).toContain('allow_login_as_user')
    choosePermissionsGroup(draft, 'developer')
    expect([savedKeys(draft), draft.user.custom_scopes]).toEqual([untouched.map(({ key }) => key), ['']])
  })
})

test('a group that was only passed leaves the rights as they were, unless one was switched meanwhile', () => {
  const record = { permissions_group: 'developer', settings: on('manage_usergroups'), custom_scopes: ['*'] }
  const draft = draftOf(record)
  const pass = (...groups: string[]) => groups.forEach((group) => choosePermissionsGroup(draft, group))
  pass('employee', 'user', 'admin', 'developer')
  expect(collectFormState(draft)).toEqual(collectFormState(draftOf(record)))
  pass('user')
  turn(draft, 'setting_manage_users', true)
  pass('developer')
  expect(savedKeys(draft)).toEqual([])
})

test('there is always a row for a scope, until a save drops the blank ones', () => {
  const draft = draftOf({ custom_scopes: ['orders_view'] })
  deleteScope(draft, 0)
  expect(draft.user.custom_scopes).toEqual([''])
  addScope(draft)
  draft.user.custom_scopes = [' ', '*', 'orders_view']
  tidyScopes(draft)
  expect(draft.user.custom_scopes).toEqual(['orders_view'])
})

const NAMED = { username: 'x', firstname: 'X', lastname: 'Y' }
test.each([
  [{}, '', ['username', 'firstname', 'lastname']],
  [NAMED, '', []],
  [{ ...NAMED, password: '1234567' }, '1234567', ['password']],
  [{ ...NAMED, password: '12345678' }, '', ['passwordrepeat']],
  [{ ...NAMED, password: '12345678' }, '12345678', []],
])('%j with the repeat "%s" lacks %j', (user, passwordrepeat, invalid) => {
  expect(invalidInputs({ ...newDraft(), user, passwordrepeat })).toEqual(invalid)
})

describe('what is sent', () => {
  type Update = ReturnType<typeof updateOf>
  function updateBy(draft: UserDraft, read: Row): Update {
    const before = collectFormState(draftOf(read))
    tidyScopes(draft)
    const now = Object.entries(collectFormState(draft))
    const changed = now.filter(([name, value]) => JSON.stringify(value) !== JSON.stringify(before[name as 'email']))
    return updateOf(Object.fromEntries(changed), before)
  }
  const sentOver = (stored: Row, update: Update): Row =>
    Object.fromEntries(update.mutationsOver(stored).map(({ key, value }) => [key, value]))

  const RECORD = { ...NAMED, phone: '1', custom_scopes: ['a', 'b'], settings: on('manage_usergroups', 'theme') }

  test.each<[string, (draft: UserDraft) => void, Row, object]>([
    ['an e-mail address', ({ user }) => (user.email = 'x@y'), { settings: [] }, { email: 'x@y' }],
    ['a password', ({ user }) => (user.password = 'long enough'), {}, { password: 'long enough' }],
    ['a password taken back', ({ user }) => (user.password = ''), {}, {}],
    [
      'a right that was on, beside one that a colleague took away and one that is none of ours',
      (draft) => turn(draft, 'manage_usergroups', false),
      { settings: on('theme', 'manage_usergroups') },
      { settings: on('theme') },
    ],
    [
      'a right that a colleague has already given',
      (draft) => turn(draft, 'setting_manage_users', true),
      { settings: on('setting_manage_users') },
      { settings: on('setting_manage_users') },
    ],
    [
      'a right that another tool has switched in a way of its own',
      (draft) => turn(draft, 'setting_manage_users', true),
      { settings: [{ key: 'setting_manage_users', value: 'no' }] },
      { settings: on('setting_manage_users') },
    ],
    [
      'a scope, while a colleague changed the others',
      ({ user }) => (user.custom_scopes = ['a', 'c', ' ']),
      { custom_scopes: ['b', 'd'] },
      { custom_scopes: ['d', 'c'] },
    ],
  ])('an update sends %s, and nothing else', (_, change, stored, sent) => {
    const draft = draftOf(RECORD)
    change(draft)
    expect(sentOver(stored, updateBy(draft, RECORD))).toEqual(sent)
  })

  const demote = (draft: UserDraft) => choosePermissionsGroup(draft, 'user')
  const DEVELOPER = { ...RECORD, permissions_group: 'developer', settings: on('is_root_user', 'manage_usergroups') }
  test.each<[string, (draft: UserDraft) => void, Row, Row, string[], string[]]>([
    [
      'a demotion takes what a colleague has given meanwhile, and says so',
      demote,
      { permissions_group: 'developer', settings: [] },
      { permissions_group: 'admin', settings: on('is_root_user', 'setting_redis_keys'), custom_scopes: ['*', 'a'] },
      [],
      ['Group: Admins', 'Cluster Admin, Wildcard Scope, Manage Cache: Yes'],
    ],
    [
      'but not the two rights that no group decides',
      demote,
      { permissions_group: 'developer', settings: [] },
      { permissions_group: 'developer', settings: on('setting_user_activity_view', 'setting_components_manage') },
      ['setting_user_activity_view', 'setting_components_manage'],
      [],
    ],
    ['nor Cluster Admin where the form shows it as on', demote, DEVELOPER, DEVELOPER, ['is_root_user'], []],
    [
      'switching Cluster Admin off takes a right that was off before',
      (draft) => turn(draft, 'is_root_user', false),
      DEVELOPER,
      { ...DEVELOPER, settings: on('is_root_user', 'setting_manage_oauth') },
      [],
      ['Manage OAuth: Yes'],
    ],
  ])('%s', (_, change, read, stored, left, asked) => {
    const draft = draftOf(read)
    change(draft)
    const update = updateBy(draft, read)
    const sent = sentOver(stored, update)
    expect(sent.settings).toEqual(on(...left))
    expect(sent.custom_scopes).not.toContain('*')
    expect(update.newerIn(stored).map(({ label, value }) => `${label}: ${value}`)).toEqual(asked)
    expect(update.newerIn(stored, stored)).toEqual([])
  })

  test('a new user has what was typed and no empty password', () => {
    const draft = newDraft()
    Object.assign(draft.user, NAMED, { password: '' })
    tidyScopes(draft)
    expect(newUserOf(draft)).toEqual({ ...NAMED, custom_scopes: [], permissions_group: 'user', settings: [] })
  })
})

test('a text that was typed and taken back is no change, nor is a blank scope', () => {
  const draft = draftOf(NAMED)
  const before = JSON.stringify(collectFormState(draft))
  Object.assign(draft.user, { email: '', password: '', custom_scopes: [] })
  draft.passwordrepeat = ''
  expect(JSON.stringify(collectFormState(draft))).toBe(before)
})
