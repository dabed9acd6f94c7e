import { expect, it } from 'vitest'
import type { ActionRecord } from '../../model/records'
import { block, wire } from '../../ground/test-blocks'
import { placeRows, ROW, seenBlocks } from './rows'
import { listed, SECTIONS, sortIntoSections } from './sections'

const OLD = 'value_old'
const known = (type: string) => [type, { text: type, deprecated: type === OLD }] as const

/** The list of these blocks as text. `unknown` types are those that the cluster doesn't know. */
function read(blocks: readonly ActionRecord[], { typed = '', unknown = [] as string[], marked = [] as string[] } = {}) {
  const types = Object.fromEntries(blocks.flatMap(({ type }) => (unknown.includes(type) ? [] : [known(type)])))
  const records = new Map(blocks.map((one) => [one._meta.guid, one]))
  return listed(
    sortIntoSections(records, types, (guid) => marked.includes(guid)),
    typed,
  ).map(({ section, blocks: found }) => {
    const rows = found.map((one) => {
      const { method, verb, text } = section.words(one, records)
      return [method, verb, text].filter(Boolean).join(' ')
    })
    return [section.title, ...rows].join(' | ')
  })
}

it.each<[about: string, blocks: Partial<ActionRecord>[], options: Parameters<typeof read>[1], shown: string[]]>([
  ['nothing', [], {}, ['Issues', 'Deprecated']],
  [
    'endpoints, by wire too',
    [
      { type: 'on_startup_register_uri_put', in_pins: [wire('1', 'value', 'uri')] },
      { value: 'stock/:sku' },
      { type: 'on_startup_register_uri_get' },
      { type: 'on_startup_register_uri_get', event: '/orders' },
    ],
    {},
    ['Issues', 'Deprecated', 'Endpoints | GET /orders | GET / | PUT stock/:sku'],
  ],
  [
    'what nobody knows any more',
    [{ type: 'on_startup_gone_get' }, { type: 'group' }, { type: OLD }],
    { unknown: ['on_startup_gone_get', 'group'] },
    ['Issues', 'Deprecated | on_startup_gone_get | value_old'],
  ],
  [
    'a page with an issue stands twice',
    [{ type: 'web_page' }],
    { marked: ['0'] },
    ['Issues | web_page', 'Deprecated', 'Pages | Unnamed'],
  ],
  [
    'documents, by their storages',
    [
      { type: 'function_update_documents', storages: ['stock', 'orders'] },
      { type: 'function_restore_documents', in_pins: [wire('5', 'storage', 'storage', 'storage')] },
      { type: 'function_update_document_mutations', storages: ['returns'] },
      { type: 'function_create_document', storages: ['Orders'] },
      { type: 'trigger_custom_function', event: 'Reorder' },
      { type: 'storage', storages: ['orders'] },
    ],
    { typed: 'ORDER' },
    ['Functions | Reorder', 'Documents | Create: Orders | Restore: orders | Update many: stock, orders'],
  ],
  ['nothing that fits', [{ type: OLD }], { typed: 'x', marked: ['0'] }, []],
])('lists %s', (_, blocks, options, shown) => {
  expect(
    read(
      blocks.map((fields, at) => block(`${at}`, fields)),
      options,
    ),
  ).toEqual(shown)
})

it('draws of many blocks those that are seen', () => {
  const blocks = Array.from({ length: 5000 }, (_, at) => block(`${at}`))
  const [first, second] = SECTIONS.map((section) => ({ section, blocks }))
  const { sections, rows } = placeRows([first!, second!], () => true)
  expect(rows).toHaveLength(10_002)
  const seen = (at: number, from: number) =>
    seenBlocks(sections[at]!, from, from + 10 * ROW).map(({ block, at }) => [block._meta.guid, at])
  const middle = rows[5002 + 3000]!
  expect(seen(0, middle.top)).toEqual([])
  expect(seen(1, middle.top)).toHaveLength(10)
  expect([seen(1, middle.top)[0], middle.block!._meta.guid]).toEqual([['3000', 3000], '3000'])
})
