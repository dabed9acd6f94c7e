import { expect, test } from 'vitest'
import { contestedSettings, isUndone, layOverSettings, withKnownKeys } from './merge'

test('the stored map stays as colleagues have left it, but for what was changed here', () => {
  const before = { cluster_name: 'Shop', timezone: '', unknown_key: 'a' }
  const stored = { cluster_name: 'Shop', timezone: 'Asia/Tokyo', unknown_key: 'b', new_key: 'c' }
  expect(layOverSettings(stored, before, { cluster_name: 'Store' })).toEqual({ ...stored, cluster_name: 'Store' })
})

test.each([
  [
    'http_rate_limit_ip_allowlist',
    '1.1.1.1\n2.2.2.2',
    '1.1.1.1,2.2.2.2,9.9.9.9',
    '2.2.2.2,3.3.3.3',
    '2.2.2.2,9.9.9.9,3.3.3.3',
  ],
  ['http_outbound_allowlist', 'a,b', 'a,b,noon', 'a\nb\nc', 'a\nb\nnoon\nc'],
  ['threats_blocking_whitelist', 'a,b', 'b', 'a,b,c', 'b,c'],
  ['es_update_on_insert_storages', 'order lines', 'order lines,stock', '', 'stock'],
  ['media_mirror_trees', 'a', 'a, b', 'a, c', 'a, c'],
])('of %s, which two people have changed, both changes hold', (key, before, stored, typed, after) => {
  expect(layOverSettings({ [key]: stored }, { [key]: before }, { [key]: typed })).toEqual({ [key]: after })
})

test('a key that the cluster knows and has no value for gets the empty text; 0 and false are values', () => {
  const stored = { a: 0, b: false, c: null, d: 'x' }
  expect(withKnownKeys(stored, ['a', 'b', 'c', 'e'])).toEqual({ a: 0, b: false, c: '', d: 'x', e: '' })
})

test.each([
  ['a name that somebody else has changed', 'cluster_name', ['Shop', 'Store', 'Depot'], true],
  ['a list in one text', 'media_mirror_trees', ['a', 'a, b', 'a, c'], true],
  ['a name that somebody else has given the same value', 'cluster_name', ['Shop', 'Store', 'Store'], false],
  ['a name that nobody else has changed', 'cluster_name', ['Shop', 'Shop', 'Store'], false],
  ['a list whose entries are laid over', 'http_outbound_allowlist', ['a', 'a,b', 'a,c'], false],
])('%s is contested: %s', (_, key, [before, stored, typed], isContested) => {
  const contested = contestedSettings({ [key]: stored }, { [key]: before }, { [key]: typed })
  expect(contested.map((setting) => setting.key)).toEqual(isContested ? [key] : [])
})

test.each([
  ['went back', 'cluster_name', ['Shop', 'Store'], 'Shop', true],
  ['holds', 'cluster_name', ['Shop', 'Store'], 'Store', false],
  ['was followed by another one', 'cluster_name', ['Shop', 'Store'], 'Depot', false],
  ['lost its new entry', 'http_outbound_allowlist', ['a,b', 'a,b,c'], 'a,b,noon', true],
  ['got a removed entry back', 'threats_blocking_whitelist', ['a,b', 'b'], 'a,b,noon', true],
  ['holds, written in another way', 'http_outbound_allowlist', ['a,b', 'a\nb\nc'], 'a,b,noon,c', false],
])('a saved change that %s', (_, key, [before, typed], stored, isGone) => {
  const was = { [key]: before }
  expect(isUndone({ [key]: stored }, was, was, { [key]: typed })).toBe(isGone)
})
