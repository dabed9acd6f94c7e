import { expect, test } from 'vitest'
import { layOverSettings, withKnownKeys } from './merge'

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
