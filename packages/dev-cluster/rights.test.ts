import { expect, test } from 'vitest'
import { requirePermission, scopesOf, type UserRecord } from './rights'

const user = (settings?: UserRecord['settings'], custom_scopes?: string[]): UserRecord => ({
  _meta: { guid: 'u' },
  username: 'ines',
  settings,
  custom_scopes,
})

test.each([
  ['the permission itself', [{ key: 'setting_redis_keys', value: 'on' }], true],
  ['a Cluster Admin', [{ key: 'is_root_user', value: 'on' }], true],
  ['the permission switched off', [{ key: 'setting_redis_keys', value: 'off' }], false],
  ['another permission', [{ key: 'setting_edit_blueprints', value: 'on' }], false],
  ['no settings', undefined, false],
])('writing cache keys with %s', (_, settings, allowed) => {
  const ask = () => requirePermission(user(settings), 'setting_redis_keys')
  if (allowed) expect(ask).not.toThrow()
  else expect(ask).toThrow('INSUFFICIENT_PERMISSIONS')
})

test('scopes are those of the user and of the groups, each once', () => {
  const groups = [{ scope: ['orders', 'stock'] }, {}]
  expect(scopesOf(user(undefined, ['orders', 'mail']), groups)).toEqual(['orders', 'mail', 'stock'])
  expect(scopesOf(user())).toEqual([])
})
