import { expect, test } from 'vitest'
import { performanceRows } from './panel-rows'
import { performanceSeverity, withTimes } from './severity'

const slow = { samples: 20, avg_ms: 10, stddev_ms: 0 }

test.each([
  ['too few samples', { stats: { t: { ...slow, samples: 19 } }, time: 9000 }, 'none'],
  ['half a millisecond counts as the least deviation', { stats: { t: slow }, time: 11.5 }, 'critical'],
  ['two deviations', { stats: { t: slow }, time: 11 }, 'veryslow'],
  ['one deviation', { stats: { t: slow }, time: 10.5 }, 'slow'],
  ['less than one', { stats: { t: slow }, time: 10.4 }, 'none'],
  ['a type without a baseline is not rated by the run', { stats: {}, time: 9000, runAverage: 1 }, 'none'],
  ['a type that every object knows', { stats: {}, type: 'constructor', time: 9000 }, 'none'],
  ['no number', { stats: null, time: 'soon' }, 'none'],
  ['the average itself', { stats: null, time: 10, runAverage: 10 }, 'good'],
  ['three times the average', { stats: null, time: 30, runAverage: 10 }, 'veryslow'],
  ['more than that', { stats: null, time: 30.1, runAverage: 10 }, 'critical'],
  ['half the average', { stats: null, time: 5, runAverage: 10 }, 'fast'],
])('%s', (_, rated, severity) => {
  expect(performanceSeverity({ type: 't', ...rated })).toBe(severity)
})

test('times of later paths and iterations are put over the earlier ones, the largest first', () => {
  const list = withTimes(
    [
      { guid: 'a', time: 5 },
      { guid: 'b', time: 1 },
    ],
    [
      ['b', 9],
      ['c', 5],
      ['d', 0],
    ],
  )
  expect(list.map(({ guid, time }) => `${guid} ${time}`)).toEqual(['b 9', 'a 5', 'c 5'])
})

test('the panel filters by type and guid, and shares the bar among what is left', () => {
  const times = [
    { guid: 'ABCDEF12', time: 60 },
    { guid: 'other', time: 30 },
    { guid: 'xabcdefx', time: 20 },
  ]
  const typeOf = (guid: string) => (guid === 'other' ? 'Number' : guid === 'xabcdefx' ? 'array' : 'text')
  const named = { typeOf, severityOf: () => 'none' as const }
  const rows = (order: object) => performanceRows(times, { filter: '', sort: 'time', isRising: false, ...order }, named)
  const { segments, rows: found } = rows({ filter: 'abcdef' })
  expect(found.map(({ guid }) => guid)).toEqual(['ABCDEF12', 'xabcdefx'])
  expect(segments.map(({ title }) => title)).toEqual(['text (ABCDEF): 60ms (75.0%)', 'array (xabcde): 20ms (25.0%)'])
  expect(rows({ sort: 'name', isRising: true }).rows.map(({ type }) => type)).toEqual(['array', 'Number', 'text'])
  expect(rows({ isRising: true }).rows.map(({ time }) => time)).toEqual([20, 30, 60])
})
