/*
 * Feeds made-up cluster answers to the chart forms and checks the plots, table rows, notes and
 * refusals that come out. Small builders shape the answers: falling counts, rows with a breakdown
 * nested in them, and daily buckets. The same answer is often drawn twice, once for the plot and
 * once for the notes or the refusal. Expected numbers are small enough to work out by hand, and
 * sums are often written out so that the folded values can be recognised.
 */
import { expect, test } from 'vitest'
import { BUCKETS, COUNTS, draw, grouped, orders, plotOf } from '../test-answers'

/**
 * Counts down to 1, so names(3) gives [3, 2, 1]. The largest comes first, and what a fold adds up
 * is easy to work out.
 */
const names = (count: number) => Array.from({ length: count }, (_, i) => count - i)
const LEFT_OUT = { sum_other_doc_count: 120 }
const AVERAGE = { spent: { avg: { field: 'total' } } }
const labels = ({ parts }: { parts: { label: string }[] }) => parts.map(({ label }) => label)
/** Of the form's own arithmetic: what comes before says how the cluster counted. */
const noteOf = (call: object, ...results: Parameters<typeof draw>[1][]) =>
  draw(call, ...results).counted.filter((line) => /Other|Showing|row/.test(line))

test('ranked bars fold what finds no room, with what the cluster left out', () => {
  const answer = grouped(names(35), LEFT_OUT)
  const { categories, series, other } = plotOf({ form: 'bars', ...COUNTS }, answer)
  // Of 35 categories 30 stay and Other makes 31. The ones that stay run from 35 down to 6; Other
  // is 15 from the five smallest plus the 120 records of LEFT_OUT, so 135.
  expect([categories.length, categories.at(-1), other]).toEqual([31, 'Other', true])
  expect(series[0].values.slice(-2)).toEqual([6, 1 + 2 + 3 + 4 + 5 + 120])
  expect(noteOf({ form: 'bars', ...COUNTS }, answer)).toEqual([
    'Other adds up the 5 smaller categories and 120 records in categories the cluster did not list.',
  ])
})

// With `asc` and a top of 3, e (1), c (2) and d (2) stay and Other is 5 + 4 = 9. With `none` and a
// top of 4, the order stays as given and Other is e alone.
test.each([
  ['the smallest', { sort: 'asc', top: 3 }, ['e', 'c', 'd', 'Other'], [1, 2, 2, 9]],
  ["the cluster's own order", { sort: 'none', top: 4 }, ['a', 'b', 'c', 'd', 'Other'], [5, 4, 2, 2, 1]],
  ['all', {}, ['a', 'b', 'c', 'd', 'e'], [5, 4, 2, 2, 1]],
])('bars are ranked: %s', (_, call, categories, values) => {
  const plot = plotOf({ form: 'bars', ...COUNTS, ...call }, grouped({ a: 5, b: 4, c: 2, d: 2, e: 1 }))
  // Of two that are alike, the cluster's first comes first.
  expect([plot.categories, plot.series[0].values]).toEqual([categories, values])
})

test('averages are never added up', () => {
  // The first bucket has a null average, so 34 of the 35 can be ranked. Averages without their
  // weights have no meaningful sum, so the 4 beyond the top 30 and the 120 unlisted records go
  // into notes instead of an Other bar.
  const buckets = names(35).map((value, i) => ({ key: `k${i}`, doc_count: 1, spent: { value: i ? value : null } }))
  const answer = grouped({}, { buckets, ...LEFT_OUT }, AVERAGE)
  const call = { ...COUNTS, y: { field: 'spent.value', label: 'Spent' } }
  expect(plotOf({ form: 'bars', ...call }, answer)).toMatchObject({ other: false, yLabel: 'Spent' })
  expect(draw({ form: 'bars', ...call }, answer).counted.slice(-3)).toEqual([
    '1 row without a value was left out.',
    'Showing the top 30 of 34.',
    '120 records in categories the cluster did not list are not in this chart.',
  ])
  // Parts of a pie and stacked bars both imply a total, which averages do not have. Grouped bars
  // imply none, and there the null keeps its place as the first value instead of being left out.
  expect(() => draw({ form: 'pie', ...call }, answer)).toThrow('Use bars for "spent.value".')
  expect(() => draw({ form: 'bars', ...call, layout: 'stacked' }, answer)).toThrow('Only counts and sums stack')
  expect(plotOf({ form: 'bars', ...call, layout: 'grouped' }, answer).series[0].values[0]).toBeNull()
})

test.each([
  ['pie', 7, {}, {}, 7, 'g6'],
  ['pie', 8, {}, {}, 7, 'Other'],
  ['pie', 6, {}, LEFT_OUT, 7, 'Other (not listed)'],
  ['donut', 6, { top: 4 }, {}, 5, 'Other'],
])('a %s of %i parts', (form, count, call, more, parts, last) => {
  // Keys rise while values fall, so g6 is the seventh and smallest of seven. With six listed and
  // LEFT_OUT, the unlisted records take the seventh place under a label of their own.
  const counts = Object.fromEntries(names(count).map((value, i) => [`g${i}`, value]))
  const plot = plotOf({ form, ...COUNTS, ...call }, grouped(counts, more))
  expect([plot.parts.length, labels(plot).at(-1), plot.other]).toEqual([parts, last, last.startsWith('Other')])
  // Shares are fractions of one whole. Their floating-point sum may miss 1 by a hair, hence
  // closeness and not equality.
  const shares = plot.parts.reduce((sum: number, { share }: { share: number }) => sum + share, 0)
  expect(shares).toBeCloseTo(1)
})

// The part for unlisted records counts towards the limit: seven listed ones and LEFT_OUT make 8.
// The suggested `top` is one below the limit, because Other needs a place too: 6 + 1 = 7 for a
// pie, 4 + 1 = 5 for a donut.
test.each([
  ['pie', names(7), LEFT_OUT, 'A pie shows at most seven parts and this result has 8. Pass "top": 6'],
  ['donut', names(6), {}, 'A donut shows at most five parts and this result has 6. Pass "top": 4'],
  ['donut', [0, 0], {}, 'Every part is zero'],
  ['pie', [3, -1], {}, 'A pie cannot show a negative part'],
])('a %s of %j is refused', (form, counts, more, sentence) => {
  expect(() => draw({ form, ...COUNTS }, grouped(counts, more))).toThrow(sentence)
})

test('results side by side share their categories', () => {
  const from = [
    { ...BUCKETS, label: 'This month' },
    { ...BUCKETS, result: 'r2' },
  ]
  // Plain objects inherit `constructor`, so looking up counts in one by category name could find a
  // function where a result has no such category. Categories stand in the order in which they
  // first appear, and a result without one has null there, not 0.
  const [now, before] = [grouped({ constructor: 1, b: 2 }), grouped({ b: 3, __proto: 4 })]
  expect(plotOf({ form: 'bars', ...COUNTS, from }, now, before)).toMatchObject({
    layout: 'grouped',
    categories: ['constructor', 'b', '__proto'],
    series: [
      { label: 'This month', values: [1, 2, null] },
      { label: 'Series 2', values: [null, 3, 4] },
    ],
  })
  const series = { path: 'x.buckets' }
  expect(() => draw({ form: 'bars', ...COUNTS, from, series }, now, before)).toThrow('`series` splits one result')
})

/** Rows with a breakdown in each. */
const split = (...rows: Record<string, number>[]) => {
  const bucketsOf = (counts: Record<string, number>) =>
    Object.entries(counts).map(([key, doc_count]) => ({ key, doc_count }))
  // The row's own count stays at 9 whatever its breakdown adds up to, so a form that read it in
  // place of the nested counts would give other numbers.
  const buckets = rows.map((counts, i) => ({ key: `row ${i}`, doc_count: 9, to: { buckets: bucketsOf(counts) } }))
  return grouped({}, { buckets }, { to: { terms: { field: 'state' } } })
}
const SERIES = { series: { path: 'to.buckets', label: 'State' } }

test('a breakdown shows its first series and categories', () => {
  // The `s` matters: an object lists integer-like keys in ascending order, while s8 to s1 stay as
  // inserted. Row 0 is all zeros and still counts as one of the 40 categories.
  const rows = Array.from({ length: 40 }, (_, i) => Object.fromEntries(names(8).map((n) => [`s${n}`, n * i])))
  const { series, categories } = plotOf({ form: 'bars', ...COUNTS, ...SERIES }, split(...rows))
  expect([series.length, categories.length, series[5].values.length]).toEqual([6, 30, 30])
  expect(noteOf({ form: 'bars', ...COUNTS, ...SERIES, layout: 'stacked' }, split(...rows))).toEqual([
    'Showing the first 6 of 8 series.',
    'Showing the first 30 of 40 categories.',
  ])
  expect(() => draw({ form: 'bars', ...COUNTS, ...SERIES }, split({}, {}))).toThrow('No row has anything')
  // In an object literal `__proto__` would set the prototype and add no key. JSON.parse makes it a
  // property of its own, which Object.entries in `split` then lists.
  const odd = JSON.parse('{"__proto__": 3, "constructor": 4}') as Record<string, number>
  expect(plotOf({ form: 'bars', ...COUNTS, ...SERIES }, split({ a: 1 }, odd)).series).toEqual([
    { label: 'a', values: [1, null] },
    { label: '__proto__', values: [null, 3] },
    { label: 'constructor', values: [null, 4] },
  ])
})

test('a flow keeps its largest nodes, and its table every one', () => {
  // Row 9 is last but largest: 1 paid + 100 open = 101. After it come rows 0 to 5 with 10 down to
  // 5, which fills seven places; rows 6, 7 and 8 become Other with 4 + 3 + 2 = 9. Paid adds up to
  // 55.
  const rows = Array.from({ length: 10 }, (_, i) => ({ paid: 10 - i, open: i === 9 ? 100 : 0 }))
  const chart = draw({ form: 'sankey', from: BUCKETS, ...SERIES }, split(...rows))
  expect(chart.plot).toMatchObject({ rightLabel: 'State', right: [{ label: 'open' }, { label: 'paid', value: 55 }] })
  const { left, links } = chart.plot as { left: object[]; links: object[] }
  expect([left.length, left[0], left[7]]).toEqual([
    8,
    { label: 'row 9', value: 101 },
    { label: 'Other', value: 4 + 3 + 2 },
  ])
  // Both ends are indexes into the sorted nodes: 0 on the left is row 9, and on the right 0 is
  // open and 1 is paid.
  expect(links.slice(0, 2)).toEqual([
    { from: 0, to: 0, value: 100 },
    { from: 0, to: 1, value: 1 },
  ])
  // Ten paid flows and one open flow make 11 table rows. The nine zeros get none, and folding on
  // the left does not shorten the table.
  expect([chart.table.rows.length, chart.counted.at(-1)]).toEqual([11, 'Other on the left adds up the 3 smaller ones.'])
  expect(() => draw({ form: 'sankey', from: BUCKETS, ...SERIES }, split({ a: 0 }))).toThrow('Nothing flows')
})

const DAY = 86_400_000
const FIRST = Date.UTC(2026, 0, 1)
/**
 * Buckets come newest first, since `names` counts down, so a line in the order of time has to sort
 * them.
 */
const daily = (count: number, query: object = {}) =>
  orders(
    {
      total: 9,
      aggs: { by: { buckets: names(count).map((n) => ({ key: FIRST + n * DAY, doc_count: n })) } },
    },
    { aggs: { by: { date_histogram: { field: '_meta.created', calendar_interval: 'day' } } }, ...query },
  )

test('a line keeps its latest points, in the order of time', () => {
  const from = [1, 2, 3].map((n) => ({ ...BUCKETS, result: `r${n}` }))
  // Three lines share 1200 points, 400 each. Of 500 days the latest 400 start at day 101, and the
  // line of two days is kept whole. The first result supplies the time zone.
  const results = [daily(500, { time_zone: 'Europe/Amsterdam' }), daily(500), daily(2)]
  const chart = draw({ form: 'line', ...COUNTS, from }, ...results)
  const { series, ...plot } = chart.plot as { series: { label: string; points: number[][] }[] }
  expect(plot).toMatchObject({ xType: 'time', interval: 'day', timeZone: 'Europe/Amsterdam' })
  expect(series.map(({ points }) => [points.length, points[0], points.at(-1)])).toEqual([
    [400, [FIRST + 101 * DAY, 101], [FIRST + 500 * DAY, 500]],
    [400, [FIRST + 101 * DAY, 101], [FIRST + 500 * DAY, 500]],
    [2, [FIRST + DAY, 1], [FIRST + 2 * DAY, 2]],
  ])
  expect(chart.counted.filter((line) => line === 'Showing the latest 400 of 500 points.')).toHaveLength(2)
  expect(chart.table.columns[0]).toEqual({ label: 'Time', format: 'date' })
  // The first table row is day 1, which the two long lines have cut off; only the short one has a
  // value there.
  expect(chart.table.rows[0]).toEqual([FIRST + DAY, null, null, 1])
})

test('a line has one kind of x', () => {
  // The second row has no `sold` and gives a point with a null y, a gap in the line. It also comes
  // first in the plot, as 1 is below 2.
  const prices = orders({ results: [{ price: 2, sold: 5 }, { price: 1 }] })
  const call = { x: { field: 'price' }, y: { field: 'sold' }, from: { result: 'r1', path: 'results' } }
  expect(plotOf({ form: 'area', ...call }, prices)).toMatchObject({
    xType: 'number',
    series: [
      {
        label: 'Value',
        points: [
          [1, null],
          [2, 5],
        ],
      },
    ],
  })
  // The daily keys are read as moments but a key of 1 is a plain number, so the two results cannot
  // share an axis.
  const mixed = { ...call, x: { field: 'key' }, from: [BUCKETS, { result: 'r2', path: 'results' }] }
  const keyed = orders({ results: [{ key: 1 }] })
  expect(() => draw({ form: 'line', ...mixed }, daily(2), keyed)).toThrow('One line has one kind of x')
  expect(() => draw({ form: 'line', ...COUNTS }, grouped({ a: 1 }))).toThrow('Use bars for categories.')
})

test.each([
  ['month', 'Jan 2026'],
  ['day', '1 Jan 2026'],
  ['hour', '1 Jan 2026, 00:00'],
])('the bar and the row of each %s are called by it', (calendar_interval, name) => {
  const by = { date_histogram: { field: '_meta.created', calendar_interval } }
  const aggs = { by: { buckets: [{ key: FIRST, doc_count: 3 }] } }
  // A fixed zone keeps the expected names the same on whatever machine runs the test.
  const answer = orders({ aggs }, { aggs: { by }, time_zone: 'UTC' })
  expect(plotOf({ form: 'bars', ...COUNTS }, answer).categories).toEqual([name])
  const columns = [{ field: 'key' }]
  expect(draw({ form: 'table', from: BUCKETS, columns }, answer).table.rows).toEqual([[name]])
})
