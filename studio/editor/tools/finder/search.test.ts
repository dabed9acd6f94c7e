import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { block, type, wire } from '../../ground/test-blocks'
import { descriptionOf, titleOf } from './describe'
import { searchBlocks } from './local-search'
import { searchBody } from './search-query'
import { useSearch } from './use-search'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const found = (blocks: ReturnType<typeof block>[], text: string) =>
  searchBlocks(blocks, () => undefined, text).map((row) => [row.block._meta.guid, ...row.locations])

test('the more a block says of the text, the higher it stands', () => {
  const blocks = [
    block('by type', { type: 'mail_send' }),
    block('by pin', { in_pins: [wire('x', 'o', 'mail')], custom_pins: [{ id: '1', type: 'value', state: 'E-mail' }] }),
    block('by name', { text: 'Mail', name: 'mailing' }),
    block('by storage', { storages: ['orders', 'mails'] }),
    block('other'),
  ]
  expect(found(blocks, 'MAIL')).toEqual([
    ['by name', 'text', 'name'],
    ['by storage', 'storage'],
    ['by type', 'type'],
    ['by pin', 'pin: E-mail', 'inpin: mail'],
  ])
})

test('a sign finds the block that compares so', () => {
  expect(found([block('a', { type: 'condition_higher' }), block('b')], '>')).toEqual([['a', 'type']])
})

test.each([
  ['New "order" (eu)', ['new* order* eu*', 'new order eu']],
  ['<=', ['lowerequal*', 'lowerequal']],
  ['a <= b', ['a* <=* b*', 'a <= b']],
  ['v1.2', ['v1.2*', 'v1.2']],
  ['()', []],
])('the cluster is asked for words that begin so: %s', (text, expected) => {
  const { bool } = searchBody(text, 'bp') as { bool: { should: { simple_query_string?: { query: string } }[] } }
  expect(bool.should.flatMap(({ simple_query_string: words }) => words?.query ?? [])).toEqual(expected)
})

test('a row says what the block is and where it belongs', () => {
  const endpoint = block('a', { type: 'on_startup_register_uri_post', event: '/orders', name: 'Orders' })
  expect(titleOf(endpoint, type([], [], { text: 'POST endpoint' }))).toBe('/orders')
  expect(titleOf(block('b', { type: 'group' }), undefined)).toBe('Untitled group')
  const getter = block('c', { storages: ['orders'], in_pins: [wire('x', 'o', 'i'), wire('y', 'o', 'i', 'flow')] })
  const row = { block: getter, definition: undefined, locations: ['text'] }
  expect(descriptionOf(row, (guid) => `title of ${guid}`)).toBe('orders  ·  from title of y')
  expect(descriptionOf({ ...row, block: block('d') }, () => '')).toBe('matched in text')
})

function setUp(remembered = '') {
  const blocks = createBlocks()
  const undrawn = block('made and removed again', { text: 'mail', is_created: true, is_removed: true })
  blocks.put([block('here', { text: 'mail' }), block('known to the cluster', { hidden: 'mail' }), undrawn])
  const answers: ((rows: unknown) => void)[] = []
  const request = vi.fn<() => Promise<unknown>>(() => new Promise((resolve) => answers.push(resolve)))
  const scope = effectScope()
  const options = { blocks, cluster: { request }, types: { types: {} }, state: { blueprint: block('bp') } }
  const search = scope.run(() => useSearch(options as never, remembered))!
  const guids = () => search.searchResults.value.map((row) => row.block._meta.guid)
  const rows = ['here', 'known to the cluster', 'removed here', 'made and removed again'].map((guid) => ({
    _meta: { guid },
  }))
  return { search, answers, request, guids, rows }
}

test('what the cluster finds comes after what is at hand, if the canvas has it', async () => {
  const { search, answers, guids, rows, request } = setUp('mail')
  search.search()
  expect([guids(), search.loading.value]).toEqual([['here'], true])
  answers[0]!(rows)
  await vi.advanceTimersByTimeAsync(0)
  expect([guids(), search.loading.value]).toEqual([['here', 'known to the cluster'], false])
  search.searchString.value = ' mail '
  search.typed()
  await vi.advanceTimersByTimeAsync(200)
  expect(request).toHaveBeenCalledTimes(1)
})

test('an answer to an older text comes too late', async () => {
  const { search, answers, guids, rows } = setUp('mail')
  search.search()
  search.searchString.value = 'nothing'
  search.search()
  answers[0]!(rows)
  await vi.advanceTimersByTimeAsync(0)
  expect([guids(), search.loading.value]).toEqual([[], true])
})
