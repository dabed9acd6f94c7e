import { expect, test, vi } from 'vitest'
import { betweenColumns, indexAt, labelled, partsOf, pathsOf, scaleAround, scaleFor, stack, stepsOf } from './geometry'
import { contentOfBuckets, contentOfRows, foreignClock, meanOf } from './series'
import { partOf, sheetOf } from './sheet'
import { roundTimes } from './time-axis'
import { formatValue } from './values'

test.each([
  [
    '',
    [
      [950, '950'],
      [1234, '1.23k'],
      [15_500, '15.5k'],
      [999_999, '1M'],
      [2_345_678, '2.35M'],
      [null, '—'],
    ],
  ],
  [
    'K',
    [
      [0.25, '250'],
      [12.3, '12.3K'],
      [2500, '2.5M'],
    ],
  ],
  [
    ' MB',
    [
      [512, '512 MB'],
      [1536, '1.54 GB'],
      [undefined, '—'],
    ],
  ],
  [
    ' B',
    [
      [512, '512 B'],
      [1024, '1 KB'],
      [1536, '1.5 KB'],
      [150_000, '146 KB'],
      [1024 ** 3, '1 GB'],
    ],
  ],
  [
    ' B',
    [
      [3 * 1024 ** 4, '3 TB'],
      [1024 ** 5, '1024 TB'],
    ],
  ],
  [
    '%',
    [
      [37.456, '37.46%'],
      ['12', '12%'],
      ['n/a', 'n/a%'],
    ],
  ],
] as [string, [unknown, string][]][])('values with the unit "%s"', (unit, cases) => {
  expect(cases.map(([value]) => formatValue(value, unit))).toEqual(cases.map(([, text]) => text))
})

test('rows become series with gaps, converted where there is a value', () => {
  const rows = [{ at: '10:00', n: { value: 1000 } }, { at: '11:00' }, { n: { value: 0 } }]
  const convert = (value: unknown) => (Number(value) / 1000).toFixed(2)
  const { series, categories } = contentOfRows(rows, [{ key: 'n.value', key_convert: convert, category_key: 'at' }])
  expect(categories).toEqual(['10:00', '11:00', ''])
  expect(series).toEqual([{ name: 'n.value', data: [1, null, 0] }])
  expect([meanOf(series[0]!), meanOf({ name: '', data: [null] })]).toEqual([0.5, 0])
})

test('series of different lengths are laid under the longest, bucket by bucket', () => {
  const bucket = (key: number, value: number) => ({ key, key_as_string: `${key}h`, total_avg: { value } })
  const content = contentOfBuckets(
    [
      { labels: { worker: 'go', host: 'a' }, data: [bucket(2, 20)] },
      { name: 'empty', data: [] },
      { data: [bucket(1, 1), bucket(2, 2), bucket(3, 3)] },
    ],
    'total_avg.value',
  )
  expect(content).toEqual({
    categories: ['1h', '2h', '3h'],
    series: [
      { name: 'go', data: [null, 20, null] },
      { name: 'Series 2', data: [1, 2, 3] },
    ],
  })
  expect(contentOfBuckets([null, { data: [] }], 'x')).toBeNull()
})

test.each([
  [[11_310], [0, 4000, 8000, 12_000]],
  [[100], [0, 25, 50, 75, 100]],
  [
    [0, 0],
    [0, 1, 2, 3, 4],
  ],
  [[], [0, 1, 2, 3, 4]],
  [
    [-3, 5],
    [-4, -2, 0, 2, 4, 6],
  ],
  [[0.07], [0, 0.02, 0.04, 0.06, 0.08]],
])('the axis for %j', (values, ticks) => {
  const scale = scaleFor(values)
  expect(scale.ticks).toEqual(ticks)
  expect(scale.high).toBeGreaterThanOrEqual(Math.max(...values))
})

test('the axis for bytes is round in their own units', () => {
  const MB = 1024 ** 2
  expect(scaleFor([41 * MB], 'bytes').ticks.map((tick) => formatValue(tick, ' B'))).toEqual(['0 B', '20 MB', '40 MB'])
})

test('between two counts the axis has nothing', () => {
  expect([1, 3, 9, 100].map((most) => scaleFor([most], 'counts').ticks)).toEqual([
    [0, 1],
    [0, 1, 2, 3],
    [0, 4, 8],
    [0, 25, 50, 75, 100],
  ])
})

test('a line breaks at its gaps, and a lone point is still drawn', () => {
  const at = (x: number) => ({ x, y: 5, base: 9 })
  const parts = partsOf([at(0), at(30), null, null, at(120)])
  expect(pathsOf(parts)).toEqual({
    line: 'M0.0 5.0C10.0 5.0 20.0 5.0 30.0 5.0M120.0 5.0h0',
    area: 'M0.0 5.0C10.0 5.0 20.0 5.0 30.0 5.0L30.0 9.0H0.0Z',
  })
})

test('stacked series stand on each other, over gaps too', () => {
  const [, second] = stack([
    [1, null, 3],
    [10, 10, null],
  ])
  expect(second).toEqual([
    { value: 11, base: 1 },
    { value: 10, base: 0 },
    { value: null, base: 3 },
  ])
})

test('labels never touch, and every place belongs to a category', () => {
  const hours = Array.from({ length: 24 }, (_, hour) => `${hour}:00`)
  const plot = { left: 40, right: 500, top: 0, bottom: 0 }
  const shown = labelled(hours, plot)
  expect(shown).toEqual([1, 4, 7, 10, 13, 16, 19, 22])
  expect([-50, 40, 271, 9999].map((x) => indexAt(x, 24, plot))).toEqual([0, 0, 12, 23])
  expect(labelled(['only'], plot)).toEqual([0])
  // Hours that are labelled by their day
  const days = [...'112222222222333333333333'].map((day) => `${day} Dec`)
  expect([labelled(days, plot), labelled(days.slice(1), plot)]).toEqual([
    [2, 12],
    [1, 11],
  ])
})

test('every bar has a column, and the last one its label', () => {
  const hours = Array.from({ length: 24 }, (_, hour) => `${hour}:00`)
  const plot = { left: 40, right: 1240, top: 0, bottom: 0 }
  const inner = betweenColumns(plot, 24)
  expect([41, 89, 91, 1239].map((x) => indexAt(x, 24, inner))).toEqual([0, 0, 1, 23])
  expect(labelled(hours, inner, true)).toEqual([2, 5, 8, 11, 14, 17, 20, 23])
  expect([indexAt(500, 1, betweenColumns(plot, 1)), labelled(['only'], betweenColumns(plot, 1), true)]).toEqual([
    0,
    [0],
  ])
})

test('charts of one sheet share its times and its scale, and are drawn again only when these change', () => {
  const answer = (worker: string, from: number, to: number, value: number) => {
    const keys = Array.from({ length: to - from + 1 }, (_, i) => from + i)
    return partOf([{ labels: { worker }, data: keys.map((key) => ({ key, total_sum: { value } })) }], 'total_sum.value')
  }
  const names = ['go', 'node']
  const keysOf = ({ buckets }: ReturnType<typeof sheetOf>) => buckets.map(({ key }) => key)
  const old = [answer('go', 1, 5, 93), answer('node', 1, 5, 40)]
  const sheet = sheetOf(old, names, 100)
  expect([keysOf(sheet), sheet.scale.high]).toEqual([[1, 2, 3, 4, 5], 100])
  expect(sheetOf([answer('go', 1, 5, 20), old[1]!], names, 100, sheet)).toBe(sheet)
  // A node that came up just now answers first: the time moves on for all, and stays as long.
  const next = sheetOf([...old, answer('go', 5, 6, 130)], names, 100, sheet)
  expect([keysOf(next), next.scale.high]).toEqual([[2, 3, 4, 5, 6], 200])
})

test.each([
  [[16, 20.1], {}, [16, 18, 20, 22]],
  [[4, 4], { least: 0.1 }, [3.9, 4, 4.1]],
  [[-0.4, 0.3], {}, [-0.4, -0.2, 0, 0.2, 0.4]],
  [[40, 52], { low: 0, high: 100 }, [0, 25, 50, 75, 100]],
  [[20, 21], { least: 1 }, [20, 21]],
  // Averages of one value may differ in their last digit.
  [[20.1, 20.100000000000005], { least: 0.1 }, [20, 20.1, 20.2]],
  // With 0.25 between them, 3.75 would read as 3.8.
  [[3.5, 4.5], { least: 0.1 }, [3.2, 3.6, 4, 4.4, 4.8]],
])('the axis around %j', (values, ends, ticks) => expect(scaleAround(values, ends).ticks).toEqual(ticks))

test('a value stands until the next one, and the last to the end', () => {
  const at = (x: number, y: number) => ({ x, y, base: 9 })
  expect(stepsOf([at(0, 5), at(10, 2)], 30).line).toBe('M0.0 5.0H10.0V2.0H30.0')
})

test('times below a chart are round on the clock, also when the clocks change', () => {
  vi.stubEnv('TZ', 'Europe/Amsterdam')
  const from = new Date(2026, 2, 28, 14, 20).getTime()
  const times = (hours: number, most: number) =>
    roundTimes(from, from + hours * 3_600_000, most).map((time) => `${time.getDate()}/${time.getHours()}`)
  // That night has no hour from two to three.
  expect(times(24, 8)).toEqual(['28/15', '28/18', '28/21', '29/0', '29/3', '29/6', '29/9', '29/12', '29/15'])
  expect(times(7 * 24, 8)).toEqual(['29/0', '30/0', '31/0', '1/0', '2/0', '3/0', '4/0'])
  expect(times(30 * 24, 9).every((time) => time.endsWith('/0'))).toBe(true)
  vi.unstubAllEnvs()
})

test.each([
  ['America/Santiago', ['2026-01-05T13:00Z 13:00'], 'UTC'],
  ['America/Santiago', ['2026-01-05T13:05Z 10:05'], ''],
  ['Asia/Kolkata', ['2026-01-05T23:00Z 01'], 'UTC+2'],
  ['Europe/Amsterdam', ['2026-01-05T12:30Z 18:00'], 'UTC+5:30'],
  ['Europe/Amsterdam', ['2026-01-05T02:00Z 21:00'], 'UTC−5'],
  ['Europe/Amsterdam', ['2026-01-05T00:00Z 05/01', '2026-01-06T00:00Z 06/01'], 'UTC'],
  ['Europe/Amsterdam', ['2026-01-04T23:00Z 05/01', '2026-01-05T23:00Z 06/01'], ''],
  // Nobody knows whether a day begins where hours are missing.
  ['Europe/Amsterdam', ['2026-01-05T20:00Z 05/01', '2026-01-06T03:00Z 06/01', '2026-01-06T04:00Z 06/01'], ''],
  ['Europe/Amsterdam', ['2026-01-05T22:00Z 05/01', '2026-01-05T23:00Z 05/01', '2026-01-06T00:00Z 06/01'], 'UTC'],
  ['Europe/Amsterdam', [], ''],
])('in %s the labels of %j follow the clock "%s"', (zone, labels, clock) => {
  process.env.TZ = zone
  const buckets = labels.map((label) => {
    const [start = '', key_as_string] = label.split(' ')
    return { key: Date.parse(start), key_as_string }
  })
  expect(foreignClock(buckets)).toBe(clock)
})
