import { expect, it } from 'vitest'
import { search } from '../../../../packages/dev-cluster/search'
import { block } from '../../ground/test-blocks'
import { PAGE_KINDS, pagePicks, readPage, searchBody } from './page-picks'

const stored = Object.entries({
  club: { type: 'state_page', event: 'club/join', l10n: [{ url: 'club/lid' }], active: true },
  renamed: { type: 'web_page', event: 'shop', unsaved: { type: 'web_page', event: 'store' } },
  new: { type: 'web_page', unsaved: { type: 'web_page', event: 'news' } },
  nameless: { type: 'web_page' },
  orders: { type: 'on_startup_register_uri_post', event: 'orders', description: 'Takes orders.' },
  list: { type: 'on_startup_register_uri_get', event: 'orders' },
}).map(([guid, fields]) => ({ _meta: { guid }, ...fields }))

it.each([
  ['page', '', '', ['club/join: Active', 'shop: Inactive', 'news: Inactive']],
  ['page', '', 'club', ['shop: Inactive', 'news: Inactive']],
  ['page', 'Lid', '', ['club/join: Active']],
  ['page', 'ne', '', ['news: Inactive']],
  ['api', '', '', ['orders: Takes orders.']],
])('a %s, searched with "%s" and without "%s"', (type, text, without, expected) => {
  const kind = PAGE_KINDS[type]!
  const others = (search(stored, searchBody(kind, text, without)) as unknown[]).flatMap(readPage)
  const picks = pagePicks(kind, { others }, undefined, () => ({}), String)
  expect(picks.map((pick) => `${pick.name}: ${pick.text}`)).toEqual(expected)
})

it('choosing what the block has takes it away', () => {
  const [chosen, other] = ['a', 'b'].map((guid) => block(guid, { event: guid, blueprint_guid: 'bp' }))
  const picks = pagePicks(
    PAGE_KINDS.page!,
    { chosen, others: [other!] },
    'a',
    () => ({}),
    (ref) => ref,
  )
  expect(picks.map(({ verb, choose }) => [verb, choose()])).toEqual([
    ['clear', undefined],
    [undefined, { action_guid: 'b', event: 'b', blueprint_guid: 'bp' }],
  ])
})
