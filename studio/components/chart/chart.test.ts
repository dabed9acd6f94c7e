import { expect, test } from 'vitest'
import { areaPath, indexAt, labelled, linePath, partsOf, scaleFor, stack } from './geometry'
import { contentOfBuckets, contentOfRows, meanOf } from './series'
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
  expect(scaleFor([41 * MB], true).ticks.map((tick) => formatValue(tick, ' B'))).toEqual([...['0 B', '20 MB', '40 MB']])
})

test('a line breaks at its gaps, and a lone point is still drawn', () => {
  const at = (x: number) => ({ x, y: 5, base: 9 })
  const parts = partsOf([at(0), at(3), null, null, at(12)])
  expect(linePath(parts)).toBe('M0.0 5.0C1.0 5.0 2.0 5.0 3.0 5.0M12.0 5.0h0')
  expect(areaPath(parts).match(/Z/g)).toHaveLength(1)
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
})
