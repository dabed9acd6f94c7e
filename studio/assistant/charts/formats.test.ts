/*
 * Exact outputs are pinned here for the writing of figures, durations and times, and for the
 * scale, tick, colour and name-cutting helpers. Tables of cases sit at the limits where a helper
 * changes its style, so a moved threshold shows up as a changed text. Time cases name a zone where
 * the clock reading depends on it, or else parse and print in the computer's own zone, so that the
 * result is the same on each computer.
 */
import { expect, test } from 'vitest'
import {
  chartCellText,
  dateParts,
  dateTimeText,
  durationText,
  formatChartAxis,
  formatChartValue,
  guessInterval,
  recentText,
  tickText,
} from './formats'
import { fitText, heatColor, niceScale, pickTicks, seriesColor } from './scales'

/**
 * A text that ends in Z is read as UTC; one with a time but no offset is read in the computer's
 * own zone.
 */
const at = (text: string) => Date.parse(text)

// 'EURO' is no three-letter code, so Intl refuses it: the full text falls back to the code before
// the figure, the axis to the bare figure. 12.34% needs more than three digits, so the axis rounds
// it to 12%.
test.each<[unknown, string, string | null, full: string, axis: string]>([
  [1234.567, 'number', null, '1,234.57', '1.2K'],
  [-0, 'number', null, '0', '0'],
  [-0.000001, 'number', null, '-0.000001', '-0.000001'],
  [0.0012, 'currency', null, '€0.0012', '€0.0012'],
  [0.000012, 'percent', null, '0.0012%', '0.0012%'],
  [0.00005, 'percent', null, '0.005%', '0.005%'],
  [0.0005, 'percent', null, '0.05%', '0.05%'],
  [0.004, 'duration', null, '0.004 s', '0.004 s'],
  [12.5, 'currency', null, '€12.50', '€12.50'],
  [1500, 'currency', 'USD', '$1,500.00', '$1.5K'],
  [12, 'currency', 'EURO', 'EURO 12', '12'],
  [0.1234, 'percent', null, '12.3%', '12%'],
  [-90, 'duration', null, '-1 min 30 s', '-1 min 30 s'],
])('%s as %s %s is %s, on an axis %s', (value, format, currency, full, axis) => {
  expect([formatChartValue(value, format, currency), formatChartAxis(value as number, format, currency)]).toEqual([
    full,
    axis,
  ])
})

// €0.50 takes the full style because it is whole in cents, while €0.015 is not and keeps its three
// digits.
test.each<[string, number[], string]>([
  ['percent', [0.005, 0.015, 0.125, 1.5], '0.5%, 1.5%, 12.5%, 150%'],
  ['number', [0.015, 0.125, 7.5, 1250, 12_500, -2.5e6], '0.015, 0.125, 7.5, 1.25K, 12.5K, -2.5M'],
  ['currency', [0.015, 0.5, 25, 1250], '€0.015, €0.50, €25, €1.25K'],
  ['duration', [0, 0.125, 2.5, 90], '0 s, 0.125 s, 2.5 s, 1 min 30 s'],
])('each mark of an axis says its own value, as %s', (format, marks, texts) =>
  expect(marks.map((value) => formatChartAxis(value, format)).join(', ')).toBe(texts),
)

// 59.5 is rounded to 60 before its unit is chosen. 90,060 seconds leave 3,660 after the day,
// written as 1 h; the last minute is dropped.
test.each([
  [2.5, '2.5 s'],
  [59.5, '1 min'],
  [9.999, '10 s'],
  [3600, '1 h'],
  [90_060, '1 d 1 h'],
])('%d seconds are %s', (seconds, text) => expect(durationText(seconds)).toBe(text))

test('a time is read on the clock of its zone, also on the day when clocks change', () => {
  const zone = 'Europe/Amsterdam'
  const [before, after] = [at('2026-03-29T00:59Z'), at('2026-03-29T01:00Z')]
  expect([dateTimeText(before, 'time', zone), dateTimeText(after, 'time', zone)]).toEqual([
    '29 Mar 2026, 01:59',
    '29 Mar 2026, 03:00',
  ])
  // Half past eleven on Sunday in UTC is already Monday in Amsterdam, and midnight must read as
  // hour 0, not 24.
  expect(dateParts(at('2026-01-04T23:30Z'), zone)).toMatchObject({ day: 5, hour: 0, weekday: 0 })
  expect([
    tickText(before, 'hour', true, zone),
    tickText(before, 'quarter'),
    tickText(before, 'week', false, zone),
  ]).toEqual(['29 Mar 01:00', 'Mar 2026', '29 Mar'])
  expect([recentText(at('2025-03-05T09:07'), after), recentText(at('2026-03-05T09:07'), after)]).toEqual([
    '5 Mar 2025, 09:07',
    '5 Mar, 09:07',
  ])
  expect([dateTimeText('5 March'), dateTimeText(1e20)]).toEqual(['—', '—'])
})

// The span counts from first to last: up to 2 days gives hours, up to 120 days, up to 1,095
// months. One time has no span and gets days.
test.each([
  [[0], 'day'],
  [[0, 2], 'hour'],
  [[0, 3], 'day'],
  [[0, 200], 'month'],
  [[0, 2000], 'year'],
])('times %j days apart are told by %s', (days, interval) =>
  expect(guessInterval(days.map((day) => day * 86_400_000))).toBe(interval),
)

// For 0 to 95, 95 / 6 is 15.8, which rounds up to a step of 20. Without any span the top becomes
// 1.
test.each([
  [0, 95, [0, 20, 40, 60, 80, 100]],
  [-3, 7, [-4, -2, 0, 2, 4, 6, 8]],
  [0, 1234, [0, 250, 500, 750, 1000, 1250]],
  [0, 0, [0, 0.2, 0.4, 0.6, 0.8, 1]],
  [-5, -2, [-5, -4, -3, -2, -1, 0]],
])('a scale from %d to %d has round numbers and zero', (low, high, ticks) => {
  expect(niceScale(low, high)).toEqual({ min: ticks[0], max: ticks.at(-1), ticks })
})

test('few ticks are spread from the first to the last', () => {
  // The picks lie 6 / 4 = 1.5 places apart, so the indexes 0, 1.5, 3, 4.5 and 6 round to 0, 2, 3,
  // 5 and 6.
  expect(pickTicks([1, 2, 3, 4, 5, 6, 7], 5)).toEqual([1, 3, 4, 6, 7])
})

test('colours end at their last', () => {
  expect([seriesColor(-1), seriesColor(9)]).toEqual(['#3987e5', '#e66767'])
  // 2 of 10 lies right on the edge of a step and stays in the lower one; 20 is held at the last
  // step.
  expect([0, 1, 2, 10, 20].map((value) => heatColor(value, 10))).toEqual([
    null,
    '#1c5cab',
    '#1c5cab',
    '#b7d3f6',
    '#b7d3f6',
  ])
})

// 60 pixels hold nine signs, one of them kept for the ellipsis. Han signs count double, and an
// emoji is never split in half.
test.each([
  ['Revenue by country', 60, 'Revenue…'],
  ['Hofje 12', 60, 'Hofje 12'],
  ['東京都立園芸高等学校', 60, '東京都立…'],
  ['🌱🌱🌱🌱🌱🌱', 40, '🌱🌱…'],
])('%s in %d pixels is %s', (text, width, cut) => expect(fitText(text, width)).toBe(cut))

test('a cell is written as its column says', () => {
  expect(chartCellText(0, { format: 'text' })).toBe('0')
  expect(chartCellText(null, { format: 'number' })).toBe('—')
  expect(chartCellText(at('2024-03-05T12:00'), { format: 'date' })).toBe('5 Mar 2024')
  // Read on a journey, days stay those that were counted.
  const midnight = Date.parse('2024-03-04T23:00Z')
  // Amsterdam's midnight is still 18:00 of the day before in New York, so the zone passed in
  // decides the date.
  const zones = ['Europe/Amsterdam', 'America/New_York']
  expect(zones.map((zone) => chartCellText(midnight, { format: 'date' }, zone))).toEqual(['5 Mar 2024', '4 Mar 2024'])
})
