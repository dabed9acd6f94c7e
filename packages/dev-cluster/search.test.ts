import { expect, test } from 'vitest'
import { ApiError } from './errors'
import { search } from './search'

const simple = (query: string, more: object = {}) => ({ simple_query_string: { query, fields: ['f'], ...more } })
const both = { default_operator: 'and' }
const near = (query: string) => ({ multi_match: { query, fields: ['f'], type: 'best_fields', fuzziness: 'AUTO' } })

// One record with `f`, one clause, and whether it matches.
test.each<[value: unknown, clause: object, matches: boolean]>([
  // Values: plain fields compare loosely, exact ones as they stand.
  ['Delft', { term: { f: 'delft' } }, true],
  ['Delft', { term: { 'f.keyword': 'delft' } }, false],
  ['Delft', { term: { 'f.keyword': { value: 'delft', case_insensitive: true } } }, true],
  [200, { term: { f: '200' } }, true],
  [true, { term: { f: 'true' } }, true],
  [undefined, { term: { f: false } }, false],
  ['', { term: { f: '' } }, true],
  ['x', { term: { f: '' } }, false],
  ['b', { term: { f: ['a', 'b'] } }, true],
  ['a', { terms: { f: [] } }, false],
  [[{ g: 'a' }, { g: ['b'] }], { term: { 'f.g': 'b' } }, true],
  [{ g: 'a' }, { term: { f: 'a' } }, false],

  [null, { exists: { field: 'f' } }, false],
  ['', { exists: { field: 'f' } }, false],
  [[], { exists: { field: 'f' } }, false],
  [0, { exists: { field: 'f' } }, true],
  [{}, { exists: { field: 'f' } }, true],

  ['12', { range: { f: { gt: 11, lte: 12 } } }, true],
  [12, { range: { f: { gte: 10, lt: null } } }, true],
  [12, { range: { f: { gt: 12 } } }, false],
  ['', { range: { f: { gte: 0 } } }, false],
  [false, { range: { f: { gte: 0 } } }, false],

  ['object_define_reference', { wildcard: { f: '*_define_reference' } }, true],
  ['Stock list', { wildcard: { f: 'l?st' } }, true],
  ['Stock list', { wildcard: { 'f.keyword': 'l?st' } }, false],
  ['Order intake', { wildcard: { f: 'int*' } }, true],
  ['Order intake', { wildcard: { f: 'take*' } }, false],
  ['a.b', { wildcard: { 'f.keyword': 'a?c*' } }, false],
  ['a(b', { wildcard: { f: { value: '*(B*', case_insensitive: true } } }, true],
  ['Stock list', { prefix: { f: 'stock l' } }, true],
  ['Stock list', { prefix: { f: 'list' } }, false],

  // Words.
  ['Ord intake', simple('ord in*', both), true],
  ['Orders in', simple('ord in*', both), false],
  ['Orders in', simple('ord in*'), true],
  ['on_startup_register_uri_get', simple('register'), false],
  ['/public/media/a-b.png', simple('media/b', both), true],
  ['image/png', simple('image/*'), true],
  ['a document', simple('*cum*'), true],
  ['the stock list', simple('"stock list"'), true],
  ['the stock and list', simple('"stock list"'), false],
  ['stock list', simple('stock -list', both), false],
  ['stock', simple('stock -list', both), true],
  ['text/css', simple('image/* OR text/*', both), true],
  ['Crème brûlée', simple('BRÛLÉE'), true],
  ['stock', simple(''), false],
  [undefined, simple('*'), true],
  // A half-typed sign must not empty a table.
  ['stock', simple('stock -*', both), true],
  ['a[b', simple('a[b* (', both), true],
  ['ab12', simple('ab*', { fields: ['f.keyword'] }), true],
  ['x ab12', simple('ab*', { fields: ['f.keyword'] }), false],
  [{ g: ['deep'] }, simple('deep', { fields: [] }), true],

  ['order intake', { query_string: { query: '*der in*', fields: ['f'] } }, true],
  ['intake order', { query_string: { query: '*der in*', fields: ['f'] } }, false],

  ['swish', near('switch'), true],
  ['swim', near('switch'), false],
  ['ab', near('ac'), false],
  ['my stock list', { multi_match: { query: 'stock li', fields: ['f'], type: 'phrase_prefix' } }, true],
  ['my stock list', { multi_match: { query: 'stock li', fields: ['f'], type: 'phrase' } }, false],
])('%j, asked %j: %s', (f, clause, matches) => {
  expect(search([{ f }], { bool: { must: [clause] }, count: true })).toBe(matches ? 1 : 0)
})

test('how many of the alternatives must match', () => {
  const records = [{ a: 1, b: 1 }, { a: 1 }, { b: 1 }, {}]
  const should = [{ term: { a: 1 } }, { term: { b: 1 } }]
  const count = (bool: object) => search(records, { bool, count: true })
  expect(count({ should })).toBe(3)
  expect(count({ should, must: [] })).toBe(3)
  expect(count({ should, filter: { term: { a: 1 } } })).toBe(2)
  expect(count({ should, minimum_should_match: 2 })).toBe(1)
  expect(count({ should, minimum_should_match: 0 })).toBe(4)
  expect(count({ should: [], minimum_should_match: 1 })).toBe(0)
})

test('without an order the best match comes first, then the oldest record', () => {
  const records = [{ text: 'mail' }, { name: 'mail' }, { text: 'mail' }, { name: 'mail', top: true }]
  const mail = { simple_query_string: { query: 'mail', fields: ['text', 'name^5'], boost: 2 } }
  const best = search(records, { bool: { should: [mail, { term: { top: { value: true } } }] } })
  expect(best).toEqual([records[3], records[1], records[0], records[2]])
  // A filter, and a boost of 0, leave the order alone.
  const filter = [{ term: { name: 'mail' } }]
  const named = { term: { top: { value: true, boost: 0 } } }
  expect(search(records, { bool: { filter, should: [named] } })).toEqual([records[1], records[3]])
})

test('sorts numbers as numbers, texts without case, and what has no value last in both directions', () => {
  const records = [{ n: 10, t: 'b' }, { n: 9, t: 'C' }, {}, { n: 10, t: 'A' }]
  const order = (sort: object) => (search(records, { sort }) as object[]).map((record) => records.indexOf(record))
  expect(order({ n: 'asc' })).toEqual([1, 0, 3, 2])
  expect(order({ 'n.keyword': ['DESC'], t: 'ASC' })).toEqual([3, 0, 1, 2])
  expect(order({ t: 'desc' })).toEqual([1, 0, 3, 2])
  expect(order({ unknown: 'desc' })).toEqual([0, 1, 2, 3])
})

test('a page of a long list holds what the whole list holds at its place', () => {
  const records = Array.from({ length: 2000 }, (_, i) => ({ n: (i * 7919) % 500 }))
  for (const sort of [{ n: 'asc' }, { n: 'desc' }]) {
    const all = search(records, { sort, limit: -1 }) as object[]
    expect(search(records, { sort, limit: 50, offset: 120 })).toEqual(all.slice(120, 170))
  }
  expect(search(records, { sort: { n: 'asc' }, limit: 0 })).toEqual([])
})

test('times may be asked for in seconds or milliseconds, other numbers are left alone', () => {
  const records = [{ _meta: { created: 1_700_000_000 }, bytes: 200_000_000_000, executed: 1_700_000_000_000 }]
  const matches = (field: string, gte: number) =>
    search(records, { bool: { must: { range: { [field]: { gte } } } }, count: true })
  expect(matches('_meta.created', 1_700_000_000_000)).toBe(1)
  expect(matches('_meta.created', 1_700_000_001_000)).toBe(0)
  expect(matches('executed', 1_700_000_000)).toBe(1)
  expect(matches('executed', 1_700_000_001)).toBe(0)
  expect(matches('bytes', 300_000_000_000)).toBe(0)
})

test('gives 20 rows unless told otherwise, and counts them all', () => {
  const records = Array.from({ length: 30 }, (_, id) => ({ id, _meta: { removed: id === 0 ? 5 : 0 } }))
  expect(search(records, {})).toHaveLength(20)
  expect(search(records, { limit: -1 })).toHaveLength(29)
  expect(search(records, { limit: 5, scroll: 1, include_removed: true })).toHaveLength(30)
  expect(search(records, { limit: 2, offset: 28, include_hits: true })).toEqual({ hits: 29, results: [records[29]] })
  expect(search(records, { limit: 2, count: true })).toBe(29)
})

test('rows hold the fields asked for, and always their envelope', () => {
  const _meta = { guid: 'g', created: 1 }
  const record = { _meta, title: 'x', pins: [{ id: 'a', type: 't', at: 1 }, { id: 'b' }], info: { urls: 1, more: 2 } }
  expect(search([record], { fields: ['pins.id', 'pins.type', 'info.urls', 'none.of'] })).toEqual([
    { _meta, pins: [{ id: 'a', type: 't' }, { id: 'b' }], info: { urls: 1 } },
  ])
})

test('groups all matches and works out figures for each group', () => {
  const records = [
    { user: 'Ines', seconds: 5 },
    { user: 'otto', seconds: 50 },
    { user: 'Ines', seconds: 7 },
    { user: 'mira', seconds: 1 },
    { user: 'hidden', seconds: 99, hidden: true },
    {},
  ]
  const users = {
    terms: { field: 'user.keyword', size: 2, order: { total: 'desc' } },
    aggs: { total: { sum: { field: 'seconds' } }, longest: { max: { field: 'seconds' } } },
  }
  const body = { limit: 1, aggs: { users }, bool: { must_not: { term: { hidden: true } } } }
  const buckets = [
    { key: 'otto', doc_count: 1, total: { value: 50 }, longest: { value: 50 } },
    { key: 'Ines', doc_count: 2, total: { value: 12 }, longest: { value: 7 } },
  ]
  expect(search(records, body)).toEqual({ users: { buckets, sum_other_doc_count: 1 } })
  const withHits = { hits: 5, results: [records[0]], users: { buckets } }
  expect(search(records, { ...body, include_hits: true })).toMatchObject(withHits)

  // By count, equal ones by name.
  const keys = search(records, { aggs: { by: { terms: { field: 'user' } } } }) as { by: { buckets: { key: string }[] } }
  expect(keys.by.buckets.map(({ key }) => key)).toEqual(['Ines', 'hidden', 'mira', 'otto'])
})

type Month = { key_as_string: string; doc_count: number }

test('groups by calendar time, with the empty spans between', () => {
  const at = (text: string) => ({ _meta: { created: Date.parse(text) / 1000 } })
  const records = [at('2026-01-31T23:59:59Z'), at('2026-03-01T00:00:00Z'), at('2026-03-31T12:00:00Z')]
  const months = (more: object) => {
    const by = { date_histogram: { field: '_meta.created', calendar_interval: 'month', ...more } }
    const { buckets } = (search(records, { aggs: { by } }) as { by: { buckets: Month[] } }).by
    return buckets.map((bucket) => [bucket.key_as_string.slice(0, 10), bucket.doc_count])
  }
  expect(months({})).toEqual([
    ['2026-01-01', 1],
    ['2026-02-01', 0],
    ['2026-03-01', 2],
  ])
  expect(months({ min_doc_count: 1 })).toHaveLength(2)
})

test.each<[body: unknown, named: string]>([
  [{ limt: 5 }, 'limt'],
  [{ bool: { mst: [] } }, 'mst'],
  [{ bool: { must: [{ trem: { a: 1 } }] } }, 'trem'],
  [{ bool: { must: [{ constructor: { a: 1 } }] } }, 'constructor'],
  [{ bool: { must: [{ simple_query_string: { qurey: 'x' } }] } }, 'qurey'],
  [{ bool: { must: [{ term: { a: { boost: 2 } } }] } }, 'term'],
  [{ bool: { must: [{ term: {} }] } }, 'term'],
  [{ bool: { must: [{ range: { a: { gte: 'soon' } } }] } }, 'gte'],
  [{ term: {} }, 'term'],
  [{ sort: { a: 'down' } }, 'sort'],
  [{ limit: 'all' }, 'limit'],
  [{ aggs: { a: { median: { field: 'x' } } } }, 'median'],
  [[], 'body'],
  [{ bool: { must: [{ simple_query_string: { query: 'a '.repeat(1001) } }] } }, '2000 characters'],
])('refuses %j and names what is wrong', (body, named) => {
  let refusal: unknown
  try {
    search([], body)
  } catch (error) {
    refusal = error
  }
  expect(refusal).toBeInstanceOf(ApiError)
  expect(refusal).toMatchObject({ code: 'INVALID_SEARCH', fields: { reason: expect.stringContaining(named) } })
})
