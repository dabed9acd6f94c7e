import { expect, test } from 'vitest'
import { search } from '../../../../packages/dev-cluster/search'
import { blockQuery, FIELDS, MORE_FIELDS, type QueryLanguage } from './block-query'

const BLOCKS = {
  login: { type: 'event', event: 'Login', active: true, created: 5, scopes: ['admin'] },
  logins: { type: 'event', event: 'logins.daily', created: 12, storages: [] },
  orders: { type: 'storage', storages: ['orders'], label: 'Order intake', value: 'email' },
  mail: { type: 'function_email', label: 'mail', value: 'order.email.sent', l10n: [{ url: 'shop/order' }] },
  apart: { type: 'function_email', label: 'x', value: 'email the order', storages: ['stock'] },
}
const ALL = Object.keys(BLOCKS)
const stored = Object.entries(BLOCKS).map(([guid, block]) => ({ ...block, _meta: { guid, removed: 0 } }))

/** The guids that the cluster finds for a text. The query travels there as JSON. */
function found(
  text: string,
  language: QueryLanguage = { fields: MORE_FIELDS, hasOperators: true, hasPhrases: true },
): string[] {
  const { bool } = blockQuery(text, language)
  const rows = search(stored, JSON.parse(JSON.stringify({ bool, sort: { created: 'asc' } }))) as typeof stored
  return rows.map(({ _meta }) => _meta.guid).toSorted((a, b) => ALL.indexOf(a) - ALL.indexOf(b))
}

test.each([
  ['LOG', ['login', 'logins']],
  ['order  intake', ['orders']],
  ['order.email.', ['mail']],
  ['email order', ['orders', 'mail', 'apart']],
  ['type:storage', ['orders']],
  ['-type:function_email  order', ['orders']],
  ['l10n.url:shop:order', ['mail']],
  ['event:=LOGIN', ['login']],
  ['event:!=login', ['logins', 'orders', 'mail', 'apart']],
  ['label:~INT', ['orders']],
  ['value:!~mail', ['login', 'logins']],
  ['storages:+', ['orders', 'apart']],
  ['storages:-', ['login', 'logins', 'mail']],
  ['created:<12', ['login']],
  ['created:<=12', ['login', 'logins']],
  ['created:>5', ['logins']],
  ['created:>=5 active:=true', ['login']],
  ['created:>=5.5days', ['logins']],
  ['-type:+', []],
  ['color:red', []],
])('"%s" finds %j', (text, guids) => expect(found(text)).toEqual(guids))

test('without operators and phrases their signs are words like others', () => {
  const plain = { fields: FIELDS }
  expect(found('type:=storage', plain)).toEqual(['orders'])
  expect(found('created:>5', plain)).toEqual([])
  expect(found('order.email.', plain)).toEqual(['mail', 'apart'])
  expect(found('', plain)).toEqual(ALL)
})
