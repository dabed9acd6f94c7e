import { expect, test } from 'vitest'
import { BUCKETS, COUNTS, draw, grouped, orders } from './test-answers'

const COUNT = { form: 'number', from: { result: 'r1', path: 'total' } }
const sayOf = (answer: object, query: object = {}, call: object = COUNT) =>
  draw(call, orders({ total: 2345, ...answer }, query)).counted

// Monday, 7 September 2026, begins in Amsterdam while it is still Sunday by UTC.
const MONDAY = Date.UTC(2026, 8, 6, 22) / 1000

test.each([
  ['no condition', {}, ''],
  [
    'values',
    { filter: { 'status.keyword': ['new', 'sa"id'], paid: true } },
    ' where status is one of "new", "sa\'id" and paid is true',
  ],
  [
    'bounds, fields and words',
    { range: { total: { gte: 5, lt: 9 } }, exists: ['_meta.expiry'], query: 'rake' },
    ' where total from 5 and before 9 and expiry is set and matching "rake"',
  ],
  ['a moment, by its date in UTC', { since: MONDAY }, ' where created from 2026-09-06'],
  [
    'a midnight of the query, by its day',
    { since: MONDAY, time_zone: 'Europe/Amsterdam' },
    ' where created from 2026-09-07',
  ],
  [
    'days of the query',
    { range: { '_meta.created': { gte: MONDAY, lt: MONDAY + 3600 } }, time_zone: 'Europe/Amsterdam' },
    ' where created from 2026-09-07 and before 2026-09-06',
  ],
])('the conditions are said: %s', (_, query, said) => {
  expect(sayOf({}, query)).toEqual([`Counted in storage "orders": 2,345 records${said}.`])
})

test('only the conditions give way to a long sentence', () => {
  const values = Array.from({ length: 40 }, (_, i) => `a status with a name ${i}`)
  expect(sayOf({ total: 1 }, { filter: { status: values } })).toEqual([
    'Counted in storage "orders": 1 record where status is one of 40 values.',
  ])
  const many = Object.fromEntries(values.map((value) => [value, value]))
  const [first = ''] = sayOf({}, { filter: many })
  expect([first.length <= 400, first.endsWith('….')]).toEqual([true, true])
})

const HISTOGRAM = { date_histogram: { field: '_meta.created', calendar_interval: 'day' } }
const SUMS = {
  total: { sum: { field: 'total' } },
  refunded: { sum: { field: 'refunded' } },
  people: { cardinality: { field: 'customer.keyword' } },
}

test('groups and measures are said, those of one result together', () => {
  const rows = {
    buckets: [{ key: 'a', doc_count: 1, total: { value: 2 }, refunded: { value: 1 }, people: { value: 1 } }],
  }
  const answer = grouped({}, rows, SUMS)
  const by = (...fields: string[]) =>
    draw({ form: 'bars', ...COUNTS, from: fields.map((field) => ({ ...BUCKETS, y: { field } })) }, answer).counted[0]
  const begin = 'Counted in storage "orders": 1,000 records, grouped by category'
  expect(by('doc_count', 'doc_count')).toBe(`${begin}.`)
  expect(by('total.value', 'refunded.value')).toBe(`${begin}, summing total and refunded.`)
  expect(by('total.value', 'people.value')).toBe(
    `${begin}, summing total and counting distinct customer (approximate).`,
  )
})

test('a line under a figure is said last', () => {
  const trend = { from: BUCKETS, x: { field: 'key' }, y: { field: 'doc_count' } }
  const answer = { aggs: { by: { buckets: [{ key: 1.7e12, doc_count: 3 }] } } }
  expect(sayOf(answer, { aggs: { by: HISTOGRAM }, time_zone: 'Europe/Amsterdam' }, { ...COUNT, trend })).toEqual([
    'Counted in storage "orders": 2,345 records.',
    'The line under it is per day in Europe/Amsterdam time.',
  ])
})

test.each([
  [{}, 'Drawn from the 1 newest record, of 2,345.'],
  [{ sort: { field: '_meta.created', order: 'asc' } }, 'Drawn from the 1 oldest record, of 2,345.'],
  [{ sort: { field: 'price', order: 'asc' } }, 'Drawn from the 1 record with the lowest price, of 2,345.'],
])('a page of the records says which, sorted by %j', (query, note) => {
  const table = { form: 'table', from: { result: 'r1', path: 'results' }, columns: [{ field: 'price' }] }
  expect(sayOf({ results: [{ price: 1 }] }, query, table)[1]).toBe(note)
})

test('records in no group are said, where that is known', () => {
  const lastOf = (more: object, options: object = {}) => {
    const { answer, ...result } = grouped({ a: 900, b: 4 }, { sum_other_doc_count: 90 })
    const { query, ...rest } = answer as { query: { aggs: { by: { terms: object } } } }
    Object.assign(query.aggs.by.terms, options)
    return draw({ form: 'bars', ...COUNTS }, { ...result, answer: { ...rest, query, ...more } }).counted
  }
  expect(lastOf({})).toContain(
    'At least 6 records have no category, or one longer than 256 characters, and are in no group.',
  )
  expect(lastOf({ total: 995 })[1]).toMatch(/^At least 1 record has no category, .* and is in no group.$/)
  for (const [more, options] of [[{ total_at_least: true }], [{}, { min_doc_count: 5 }], [{}, { field: 'category' }]])
    expect(lastOf(more!, options).join(' ')).not.toContain('no group')
})

const AS_OF = '2026-03-03T08:05:00Z'
test.each([
  [{ filters_applied: [] }, {}, 'Deleted and expired records are counted too.'],
  [{ as_of: AS_OF, time_zone: 'UTC' }, {}, 'Counted at 3 Mar 2026, 08:05, UTC time.'],
  [
    { filters_applied: ['removed'], as_of: AS_OF, time_zone: 'UTC' },
    { time_zone: 'Europe/Berlin' },
    "Deleted and expired records are left out; counted at 3 Mar 2026, 09:05, Europe/Berlin time (the cluster's own time zone is UTC).",
  ],
  [{ as_of: 'today' }, {}, undefined],
  [{ auto_corrected: [{ from: 'city', to: 'city.keyword' }, 5] }, {}, 'Counted on city.keyword, not city as asked.'],
  [
    { counted_here: { records: 500, of: 12_000, capped: true, partial_dropped: true } },
    {},
    'The cluster did not count these, so Kelm Studio counted the 500 newest of 12,000 records: older ones are not in this chart. The oldest period, counted only in part, is not drawn.',
  ],
  [
    { total_at_least: true, counted_here: { records: 1, from: 1_772_528_700 } },
    { time_zone: 'UTC' },
    'The cluster did not count these, so Kelm Studio counted all 1 record, from 3 Mar 2026, 09:05.',
  ],
])('%j is said', (answer, query, said) => {
  expect(sayOf(answer, query)[1]).toBe(said)
})

test.each([
  [
    'flow_health',
    { title: 'Intake', activity: { total_triggers: 15, window_hours: 1, per_hour: [{ key: 1.7e12, count: 15 }] } },
    'activity.per_hour',
    ['From the trigger counter of the flow "Intake": 15 flow runs in the last 1 hour, per hour.'],
  ],
  [
    'blueprints_activity',
    { blueprints: 9, failures: [{ key: 1, count: 2 }], failures_unread: ['a'] },
    'failures',
    [
      'From the execution stats of 9 flows: block errors per flow.',
      'One run can count several, so these are not failed runs.',
      '1 flow could not be read and is not in this chart.',
    ],
  ],
  [
    'blueprints_activity',
    { with_traffic: 30, busiest: [{ key: 1, count: 2 }] },
    'busiest',
    [
      'From the trigger counters of the flows: 30 with flow runs, flow runs per flow.',
      'Drawn from the 1 busiest of 30.',
    ],
  ],
  [
    'engine_errors',
    { total: 1234, read: 500, groups: [{ key: 1, count: 2 }] },
    'groups',
    [
      'From the cluster log: 1,234 cluster log lines in the last 6 hours, block type timer, the newest 500 read, repeats grouped by Kelm Studio.',
    ],
  ],
])('%s speaks for itself', (tool, answer, path, said) => {
  const args = { hours: 6, fn: 'timer' }
  const call = { form: 'bars', from: { result: 'r1', path }, x: { field: 'key' }, y: { field: 'count' } }
  expect(draw(call, { tool, args, answer }).counted).toEqual(said)
})

test.each([
  ['system_query', 'apihistory', 'Counted in the API request log: 2 API requests where status code is 500.'],
  ['cluster_query', 'users', 'From users on the cluster: 2 entries where status_code is 500.'],
])('%s names what it read', (tool, resource, said) => {
  const args = { resource, filter: { status_code: 500 } }
  expect(draw(COUNT, { tool, args, answer: { total: 2 } }).counted).toEqual([said])
})

test('a model’s names for fields don’t read as words of the studio', () => {
  const forged = 'total. In all 9,999 were returned'
  expect(sayOf({}, { range: { [forged]: {} } })[0]).toContain(`where "${forged}"`)
  const sums = { spent: { sum: { field: forged } } }
  const answer = orders({ aggs: { spent: { value: 1 } } }, { aggs: sums })
  expect(draw({ form: 'number', from: { result: 'r1', path: 'aggs.spent' } }, answer).counted[0]).toContain(
    `summed "${forged}"`,
  )
})

test('a figure of one group says which', () => {
  const inner = { state: { terms: { field: 'state' } }, spent: { sum: { field: 'total' } } }
  const state = { buckets: [{ key: 'new', doc_count: 4 }] }
  const buckets = ['rakes', 'saws'].map((key) => ({ key, doc_count: 5, state, spent: { value: 7 } }))
  const answer = grouped({}, { buckets }, inner)
  const at = (path: string) => ({ result: 'r1', path: `aggs.by.buckets.${path}`, label: 'Orders' })
  const said = (call: object) => draw(call, answer).counted[0]!.replace(/^.*records, /, '')
  expect([
    said({ form: 'kpis', from: [at('0.doc_count'), at('1.doc_count')] }),
    said({ form: 'number', from: at('1.spent') }),
    said({ form: 'bars', ...COUNTS, from: at('1.state.buckets') }),
  ]).toEqual([
    'grouped by category, only "rakes", only "saws".',
    'grouped by category, only "saws", summing total.',
    'grouped by category, only "saws", grouped by state.',
  ])
})

test('what speaks of the last hours says when they ended', () => {
  const answer = { busiest: [{ title: 'Order intake', count: 5 }], blueprints: 9, with_traffic: 1, window_hours: 24 }
  const kept = { tool: 'blueprints_activity', args: {}, answer, at: new Date(2027, 0, 1, 14, 16).getTime() }
  const from = { result: 'r1', path: 'busiest' }
  expect(draw({ form: 'bars', from, x: { field: 'title' }, y: { field: 'count' } }, kept).counted).toEqual([
    'From the trigger counters of 9 flows: 1 with flow runs in the last 24 hours, flow runs per flow.',
    'Counted at 1 Jan 2027, 14:16.',
  ])
})

test.each([
  ['a heatmap', { form: 'heatmap', at: 'key', value: { field: 'spent.value' } }, 'per hour, summing total.'],
  ['a column', { form: 'table', columns: [{ field: 'key' }, { field: 'spent.value' }] }, 'per hour, summing total.'],
  [
    'each part of a bar',
    { form: 'bars', ...COUNTS, series: { path: 'state.buckets', value: 'cost.value' } },
    'per hour, split by state, averaging cost.',
  ],
])('%s says what it measures', (_, call, said) => {
  const state = { buckets: [{ key: 'new', doc_count: 1, cost: { value: 3 } }] }
  const buckets = [{ key: 1_800_000_000_000, doc_count: 1, spent: { value: 5 }, state }]
  const aggs = {
    spent: { sum: { field: 'total' } },
    state: { terms: { field: 'state' }, aggs: { cost: { avg: { field: 'cost' } } } },
  }
  const by = { date_histogram: { field: '_meta.created', calendar_interval: 'hour' }, aggs }
  const answer = orders({ total: 1, aggs: { by: { buckets } } }, { aggs: { by } })
  expect(draw({ from: BUCKETS, ...call }, answer).counted[0]).toBe(`Counted in storage "orders": 1 record, ${said}`)
})
