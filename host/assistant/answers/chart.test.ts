import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { CHART_FORMS } from '#libs/assistant/charts'
import { BUCKETS, COUNTS, draw, grouped, orders } from './test-answers'

const answer = grouped({ a: 3, b: 2 })
const bars = { form: 'bars', ...COUNTS }
const TOTAL = { result: 'r1', path: 'total' }

test.each([
  [{ form: 'radar' }, '`form` is one of: number, kpis, bars, line, '],
  [
    { form: 'number', x: {}, from: TOTAL },
    '`x` is not taken by a number. It takes: form, title, subtitle, from, value',
  ],
  [{ ...bars, from: 'r1' }, '`from` is { "result": "<result_id>", "path": "..." }.'],
  [{ ...bars, from: [] }, '`from` names one result, or a list of up to four.'],
  [{ ...bars, from: [BUCKETS, { result: 'R1' }] }, '`from[1].result` is the result_id a data answer started with.'],
  [{ ...bars, from: { result: 'r9' } }, 'There is no result r9 in this conversation'],
  [{ ...bars, from: { ...BUCKETS, value: 9 } }, '`value` is not taken by `from`. It takes: result, path, label, y.'],
  [{ ...bars, from: { result: 'r1', path: 'aggs..by' } }, '`from.path` is a dotted path'],
  [{ ...bars, from: { result: 'r1', path: 'aggs.to' } }, '"aggs.to" is not in result r1.'],
  [{ ...bars, from: { result: 'r1' } }, '"" in r1 is not a list of rows.'],
  [{ ...bars, x: 'key' }, '`x` is { "field": "...", "label": "..." } for a bars.'],
  [{ ...bars, y: { field: 'key' } }, '`y.field` "key" is not a number in row 1 (it is string).'],
  [{ ...bars, top: 31 }, '`top` is a whole number from 1 to 30.'],
  [{ ...bars, currency: 'EUR' }, '`currency` goes with "format": "currency".'],
  [{ ...bars, subtitle: ' ' }, '`subtitle` is a short line of text.'],
])('%j is refused with a sentence', (call, sentence) => {
  expect(() => draw(call, answer)).toThrow(sentence)
})

test("of a storage's description only its count is drawn", () => {
  const info = {
    tool: 'storage_info',
    args: { name: 'orders' },
    answer: { live: { doc_count: 9 }, fields: [{ n: 5 }] },
  }
  const at = (path?: string) => draw({ form: 'number', from: { result: 'r1', path } }, info)
  expect(at('live.doc_count')).toMatchObject({
    plot: { value: 9 },
    counted: ['Records in storage "orders", as the cluster counts them: every record, with no filter.'],
  })
  for (const path of [undefined, 'fields.0.n']) expect(() => at(path)).toThrow('From storage_info only')
})

test('figures of which the cluster warned are on no chart', () => {
  const warned = (...warnings: unknown[]) =>
    orders({ total: 77_123, warnings, executed_query: { token: 'x', limit: 1 } })
  const chart = draw({ form: 'number', from: TOTAL }, warned({ field: 'totl', problem: 'unknown field' }, 'odd'))
  expect(chart).toMatchObject({
    plot: {},
    table: { rows: [], columns: [{}, { label: 'Value' }] },
    // One of another shape still stops the figure.
    warnings: [
      { field: 'totl', problem: 'unknown field', suggestion: null },
      { field: '', problem: 'odd', suggestion: null },
    ],
    counted: [
      'Counted in storage "orders": the records.',
      'The cluster flagged fields that would answer nothing. No number is shown until the query is fixed.',
    ],
    query: '{\n  "token": "[hidden]",\n  "limit": 1\n}',
  })
  expect(JSON.stringify(chart)).not.toMatch(/77.?123/)
  expect(draw({ form: 'number', from: TOTAL }, warned())).not.toHaveProperty('warnings')
})

test('a large table loses rows at its end', () => {
  const results = Array.from({ length: 200 }, (_, i) => ({ text: `${i} ${'x'.repeat(i + 150)}` }))
  const columns = ['Some', 'More', 'Last'].map((label) => ({ field: 'text', label }))
  const table = { form: 'table', from: { result: 'r1', path: 'results' }, columns }
  const chart = draw(table, orders({ results }))
  const size = JSON.stringify(chart).length
  expect([chart.truncated, size <= 60_000, size > 58_000]).toEqual([true, true, true])
  expect(chart.table.rows[0]![0]).toMatch(/^0 x/)
  expect(draw({ ...table, top: 9 }, orders({ results })).truncated).toBe(false)
})

/** Calls in which each text is the model's own. */
const CALLS: ((words: string) => object)[] = [
  (title) => ({ ...bars, title }),
  (subtitle) => ({ ...bars, subtitle }),
  (label) => ({ ...bars, x: { field: 'key', label } }),
  (label) => ({ ...bars, y: { field: 'doc_count', label } }),
  (label) => ({ ...bars, from: [{ ...BUCKETS, label }, BUCKETS] }),
  (label) => ({ ...bars, from: [{ ...BUCKETS, y: { field: 'doc_count', label } }, BUCKETS] }),
  (label) => ({ ...bars, series: { path: 'inner', label } }),
  (label) => ({ form: 'sankey', from: BUCKETS, series: { path: 'inner', label } }),
  (label) => ({
    form: 'kpis',
    from: [
      { ...TOTAL, label },
      { ...TOTAL, label: 'All' },
    ],
  }),
  (label) => ({ form: 'number', from: TOTAL, compare: { from: TOTAL, label } }),
  (label) => ({ form: 'table', from: BUCKETS, columns: [{ field: 'key', label }] }),
  (field) => ({ form: 'table', from: BUCKETS, columns: [{ field: field.replaceAll(' ', '_') }] }),
]
/** The digit zero, or a circled one, of several scripts. */
const ZEROS = ['0', '٠', '۰', '०', '０', '𝟎', '𞥐', '⓪', '❶']

test("no figure of a model's own reaches a chart", () => {
  const split = grouped({}, { buckets: [{ key: 'a', doc_count: 3, inner: [{ key: 'b', doc_count: 3 }] }] })
  const words = fc.string({ unit: fc.constantFrom(...'abmw -,.:–\u200b'), maxLength: 90 })
  const figure = fc.tuple(
    fc.constantFrom(...ZEROS),
    fc.array(fc.integer({ min: 1, max: 8 }), { minLength: 5, maxLength: 9 }),
  )
  fc.assert(
    fc.property(fc.constantFrom(...CALLS), words, figure, words, (call, before, [zero, digits], after) => {
      const own = digits.map((digit) => String.fromCodePoint(zero.codePointAt(0)! + digit)).join('')
      let drawn = ''
      try {
        drawn = JSON.stringify(draw(call(`${before}${own}${after}`), split))
      } catch (error) {
        expect((error as Error).message).toMatch(/carries a number|is a dotted path/)
      }
      // It was cut off, with all that comes late in a text.
      expect(drawn.normalize('NFKC')).not.toContain(own.normalize('NFKC').slice(0, 2))
    }),
    { numRuns: 2000 },
  )
})

test('what an answer repeats of its question is no figure', () => {
  const asked = orders(
    { total: 3, executed_query: { limit: 90_210 } },
    { limit: 90_210, filter: { a: [{ b: 90_210 }] } },
  )
  const health = { tool: 'flow_health', args: {}, answer: { activity: { total_triggers: 1, window_hours: 90_210 } } }
  for (const path of ['', 'query', 'query.limit', 'executed_query', 'executed_query.limit', 'activity'])
    for (const field of ['limit', 'query.limit', 'executed_query.limit', 'window_hours'])
      for (const result of [asked, health])
        expect(() => draw({ form: 'number', from: { result: 'r1', path }, value: { field } }, result)).toThrow()

  const sum = (options: object) =>
    orders({ aggs: { by: { value: 90_210 } } }, { aggs: { by: { sum: { field: 'total', ...options } } } })
  const drawSum = (options: object) => draw({ form: 'number', from: { result: 'r1', path: 'aggs.by' } }, sum(options))
  expect(drawSum({}).plot).toMatchObject({ value: 90_210 })
  expect(() => drawSum({ missing: 90_210 })).toThrow('were counted with `missing`')
})

test('what every object has is in no answer', () => {
  const inherited = [Object.prototype, Array.prototype].flatMap((one) => Object.getOwnPropertyNames(one))
  for (const name of new Set(inherited)) {
    for (const path of [name, `aggs.${name}`, `aggs.by.buckets.${name}`, `aggs.by.buckets.0.${name}`])
      expect(() => draw({ form: 'number', from: { result: 'r1', path } }, answer)).toThrow(
        /is not in result|dotted path/,
      )
    const timeline = { form: 'timeline', from: BUCKETS, at: 'doc_count', text: ['key'], detail: name, changes: name }
    const { plot } = draw(timeline, answer)
    expect(plot.events).toMatchObject([{ detail: '(none)', changes: [] }, { detail: '(none)' }])
  }
})

test('documents that the session may not read are on no chart', () => {
  const secret = { key: 'unseen', doc_count: 61_803, at: 1_700_000_000, changes: [{ field: 'unseen', old: 61_803 }] }
  const masked = orders({
    total: 5,
    masked: { unlock: 'Ask an admin.' },
    results: [secret],
    revisions: [secret],
    aggs: { by: { buckets: [secret] }, spent: { value: 61_803 } },
  })
  const paths = ['results', 'revisions', 'aggs.by.buckets'].flatMap((path) => [path, `${path}.0`, `${path}.0.changes`])
  const more: Record<string, object> = {
    kpis: { from: ['One', 'Two'].map((label) => ({ label })) },
    table: { columns: [{ field: 'key' }, { field: 'doc_count', label: 'Count' }] },
    timeline: { at: 'at', text: ['key'] },
    heatmap: { at: 'at' },
    diff: {},
    sankey: { series: { path: 'changes', key: 'field' } },
    number: { value: { field: 'results.0.doc_count' } },
  }
  for (const form of CHART_FORMS)
    for (const path of ['', 'aggs.spent', 'aggs', ...paths]) {
      const { from = {}, ...own } = { ...(more[form] ?? { x: COUNTS.x, y: COUNTS.y }) } as { from?: object }
      const place = { result: 'r1', path }
      const call = { form, from: Array.isArray(from) ? from.map((one) => ({ ...one, ...place })) : place, ...own }
      expect(() => draw(call, masked)).toThrow('Storage "orders" is masked')
    }
  const compare = { from: { result: 'r2', path: 'aggs.spent' } }
  expect(() => draw({ form: 'number', from: TOTAL, compare }, answer, masked)).toThrow('is masked')
  expect(draw({ form: 'number', from: TOTAL }, masked)).toMatchObject({
    plot: { value: 5 },
    masked: { unlock: 'Ask an admin.' },
    counted: [expect.any(String), expect.stringContaining('this session may count them but not read them')],
  })
})
