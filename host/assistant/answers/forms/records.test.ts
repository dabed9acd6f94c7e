/*
 * Tests the forms that show figures, rows, events and revisions as they stand: number, kpis,
 * table, timeline, diff and heatmap. Each test hands `draw` or `plotOf` a call as a model would
 * write it, followed by the answers that it may name, the first as `r1` and the second as `r2`.
 * The expectations cover the plot, the table beside it and the lines on how it was counted, and
 * also the words of a refusal.
 */
import { expect, test } from 'vitest'
import { BUCKETS, draw, orders, plotOf } from '../test-answers'

/**
 * Holds the same value at `total` and at `aggs.spent`, so a test can read the current figure by
 * one path and the earlier one by the other.
 */
const figure = (value: number) => orders({ total: value, aggs: { spent: { value } } })
const SPENT = { result: 'r1', path: 'aggs.spent' }

// The ratio is the change divided by the size of the earlier figure: 40 / 160 is 0.25, and from
// -100 to -50 it is 50 / 100, so a rise stays positive. Against zero there is no ratio.
test.each([
  [200, 160, 40, 0.25],
  [-50, -100, 50, 0.5],
  [7, 0, 7, null],
])('%i against an earlier %i', (now, before, delta, ratio) => {
  const compare = { from: { result: 'r2', path: 'total' }, label: 'August' }
  const chart = draw({ form: 'number', from: SPENT, compare }, figure(now), figure(before))
  expect(chart.plot).toMatchObject({ value: now, compare: { value: before, delta, ratio, label: 'August' } })
  expect(chart.table.rows).toEqual([
    ['Now', now],
    ['August', before],
    ['Change', delta],
  ])
  expect(chart.counted.at(-1)).toBe('The change against August is worked out by Kelm Studio from both results.')
})

test.each([
  ['times', [1_700_000_000, 1_800_000_000], { label: 'Time', format: 'date' }, 1_700_000_000_000],
  ['plain numbers', [3, 9], { label: 'X', format: 'number' }, 3],
])('a trend over %s says so', (_, [first, second], column, x) => {
  // The rows come in reverse and the earlier one has no `n`. The first table row must still be
  // that earlier point, with an empty value and not a zero.
  const trended = orders({ total: 5, results: [{ at: second, n: 2 }, { at: first }] })
  const trend = { from: { result: 'r1', path: 'results' }, x: { field: 'at' }, y: { field: 'n' } }
  const { plot, table } = draw({ form: 'number', from: { result: 'r1', path: 'total' }, trend }, trended)
  // Only 3 and 9 are too small to be times, so they stay as they are, while the seconds of the
  // other case become milliseconds.
  expect(plot).toMatchObject({ value: 5, xType: first === 3 ? 'number' : 'time' })
  expect([table.columns[0], table.rows[0]]).toEqual([column, [x, null]])
})

test('a figure is a number, and says what it is', () => {
  // Names no currency, yet EUR is expected below. The plain count next to it gets null, as a
  // currency belongs to the currency format alone.
  const tile = { ...SPENT, label: 'Spent', format: 'currency' }
  const count = { result: 'r1', path: 'total', label: 'Orders' }
  expect(plotOf({ form: 'kpis', from: [tile, count] }, figure(12)).tiles).toEqual([
    { label: 'Spent', value: 12, format: 'currency', currency: 'EUR' },
    { label: 'Orders', value: 12, format: 'number', currency: null },
  ])
  expect(() => draw({ form: 'kpis', from: [tile] }, figure(12))).toThrow('kpis shows 2 to 4 figures')
  expect(() => draw({ form: 'kpis', from: [tile, SPENT] }, figure(12))).toThrow('Each kpis entry needs a `label`')
  expect(() => draw({ form: 'number', from: { result: 'r1', path: 'aggs' } }, figure(12))).toThrow('is not one number')
})

const ROWS = { result: 'r1', path: 'results' }

test('a table shows its first rows, and leaves empty what is no figure', () => {
  // Each cell tests another rule: an object is written as JSON, a word under a currency is left
  // empty, and seconds become milliseconds.
  const row = { name: { a: 1 }, total: 'much', '_meta.created': 1_700_000_000 }
  const results = Array.from({ length: 250 }, (_, i) => (i ? { total: i } : row))
  const columns = [
    { field: 'name' },
    { field: 'total', label: 'Paid', format: 'currency', currency: 'USD' },
    { field: '_meta.created', label: 'Made', format: 'date' },
  ]
  const { table, counted } = draw({ form: 'table', from: ROWS, columns }, orders({ results }))
  expect(table.rows.slice(0, 2)).toEqual([
    ['{"a":1}', null, 1_700_000_000_000],
    [null, 1, null],
  ])
  expect(table.columns[1]).toEqual({ label: 'Paid', format: 'currency', currency: 'USD', align: 'end' })
  // Only "much" counts as a cell that was not a number. The later rows lack `name` and
  // `_meta.created` altogether, and absent values are left empty without a note.
  expect([table.rows.length, ...counted.slice(-2)]).toEqual([
    200,
    'Showing the first 200 of 250 rows.',
    '1 cell was not a number and is left empty.',
  ])
  // A field of that name need not be there: it would be the model's own figure.
  const forged = [{ field: 'sold_1204' }]
  expect(() => draw({ form: 'table', from: ROWS, columns: forged }, orders({ results }))).toThrow('carries a number')
})

/**
 * The answer names its resource, which lets a timeline choose the fields to read when the call
 * names none.
 */
const system = (resource: string, results: object[]) => ({
  tool: 'system_query',
  args: {},
  answer: { query: { resource }, resource, total: results.length, results },
})

test('a timeline reads what the cluster tells of itself, and puts several results in one order', () => {
  const requests = system('apihistory', [
    { _meta: { created: 1_700_000_002 }, method: 'POST', uri: '/orders', status_code: 500 },
    { _meta: { created: 1_700_000_000 }, method: 'GET', uri: '/stock', status_code: 200 },
  ])
  // Here `_meta.created` is one key with a dot in it, while the requests above nest `created` in
  // `_meta`; both must be found. The row without a time is dropped.
  const jobs = system('queue', [
    { '_meta.created': 1_700_000_000.5, service: 'mail', request: 'send', state: 'failed' },
    { '_meta.created': 1_700_000_003, state: 'done' },
    { state: 'undated' },
  ])
  // Sorted by time the two results interleave: 0, 0.5, 2 and 3 seconds after the first event. The
  // gaps are therefore 500, 1500 and 1000 milliseconds, measured across results and not within
  // each.
  const { events } = plotOf({ form: 'timeline', from: [ROWS, { ...ROWS, result: 'r2' }] }, requests, jobs)
  const said = events.map((event: Record<string, unknown>) => [event.text, event.detail, event.warn, event.gap])
  expect(said).toEqual([
    ['GET /stock', '200', false, null],
    ['mail send', 'failed', true, 500],
    ['POST /orders', '500', true, 1500],
    ['(no description)', 'done', false, 1000],
  ])
})

/**
 * More changes than one event keeps, which is 20. The first has no old value, so it must read as
 * empty and not as "undefined".
 */
const CHANGES = Array.from({ length: 25 }, (_, i) => ({ field: `f${i}`, old: i ? 'NL' : undefined, new: 42 }))

test('a timeline keeps its latest events, with their changes', () => {
  // The newest revision comes first. The latest 100 are those with `i` from 0 to 99, and the
  // timeline turns them round, so its first event is `i` = 99, at 1_700_000_000 - 99 seconds.
  // Changes from `i` = 98 on therefore fall on the first two events shown.
  const revisions = Array.from({ length: 150 }, (_, i) => ({
    at: 1_700_000_000 - i,
    action: 'saved',
    changes: i > 97 ? CHANGES : [],
  }))
  const from = { result: 'r1', path: 'revisions' }
  const call = { form: 'timeline', from, at: 'at', text: ['action'], changes: 'changes' }
  const { plot, table, counted } = draw(call, orders({ revisions }))
  const { events } = plot as { events: { at: number; changes: object[] }[] }
  expect([events.length, events[0]!.at, events[0]!.changes.length]).toEqual([100, 1_699_999_901_000, 20])
  expect(table.rows[1]!.slice(2)).toEqual([expect.stringMatching(/^f0: → 42, f1: "NL" → 42, .*…$/), 1])
  expect(counted).toContain('Showing the latest 100 of 150 events.')
  expect(() => draw({ ...call, warn: { field: 'a', in: [{}] } }, orders({ revisions }))).toThrow('`warn` is')
})

test('a diff shows one revision', () => {
  const revisions = [{ at: 1_700_000_000, user: 'ann', changes: CHANGES }, { changes: [] }]
  // The path may lead to a revision or straight to its list of changes; both are drawn.
  const at = (path: string) => plotOf({ form: 'diff', from: { result: 'r1', path } }, orders({ revisions }))
  expect(at('revisions.0')).toMatchObject({ at: 1_700_000_000_000, user: 'ann', action: '' })
  // Strings keep their quotes and numbers have none, so the text "42" could be told from the
  // number 42.
  expect(at('revisions.0.changes').changes.slice(0, 2)).toEqual([
    { field: 'f0', old: '', new: '42' },
    { field: 'f1', old: '"NL"', new: '42' },
  ])
  expect(() => at('revisions.1')).toThrow('That revision changed no fields')
  expect(() => at('revisions.0.user')).toThrow('is not a revision')
})

test('a heatmap bins by the clocks of its query', () => {
  const zoned = { time_zone: 'Europe/Amsterdam' }
  // Sundays, late in the evening: in winter, and in summer.
  const at = ['2026-01-04T23:30Z', '2026-07-05T22:30Z', '2026-07-05T21:30Z', null]
  const rows = orders({ results: at.map((time) => ({ time })) }, zoned)
  const { cells, max } = plotOf({ form: 'heatmap', from: ROWS, at: 'time' }, rows)
  // The first row of cells is Monday. 23:30Z in January is 00:30 on Monday in Amsterdam, an hour
  // ahead, and 22:30Z in July is so too, two hours ahead, which makes two in the first cell.
  // 21:30Z in July is still Sunday, 23:30. The row without a time is not counted.
  expect([cells[0][0], cells[6][23], max]).toEqual([2, 1, 2])

  const buckets = [{ key: Date.parse('2026-01-04T22:00Z'), doc_count: 7 }]
  // The interval is read from the query and not from the buckets, so the same bucket can be drawn
  // as an hour and refused as a day, which has no single hour to go to.
  const by = (calendar_interval: string) =>
    orders({ aggs: { by: { buckets } } }, { ...zoned, aggs: { by: { date_histogram: { calendar_interval } } } })
  const call = { form: 'heatmap', from: BUCKETS, at: 'key' }
  expect(draw(call, by('hour'))).toMatchObject({
    table: { rows: [['Sun', '23:00', 7]] },
    counted: expect.arrayContaining([
      'Binned by weekday and hour in Europe/Amsterdam time by Kelm Studio, counting the records in each bucket.',
    ]),
  })
  expect(() => draw(call, by('day'))).toThrow('these are per day')
})
