import dayjs from 'dayjs'
import { beforeAll, expect, test } from 'vitest'
import { averageOf, percentageOf, toneOf, totalInWords } from './durations'
import { clausesOf, periodBetween, periodOf, type Preset } from './periods'
import { shortPath } from './request-summaries'

beforeAll(() => void (process.env.TZ = 'Europe/Amsterdam'))

const seconds = (time: string) => Date.parse(time) / 1000

test.each<[Preset, string, string, string]>([
  ['today', '2024-03-31T01:30+01:00', '2024-03-31T00:00:00+01:00', '2024-03-31T23:59:59+02:00'], // clocks change
  ['yesterday', '2024-10-28T00:10+01:00', '2024-10-27T00:00:00+02:00', '2024-10-27T23:59:59+01:00'], // 25 hours
  ['thisWeek', '2024-03-31T22:00+02:00', '2024-03-25T00:00:00+01:00', '2024-03-31T23:59:59+02:00'], // Sunday
  ['thisWeek', '2024-04-01T00:30+02:00', '2024-04-01T00:00:00+02:00', '2024-04-07T23:59:59+02:00'], // Monday
  ['lastWeek', '2024-04-01T00:30+02:00', '2024-03-25T00:00:00+01:00', '2024-03-31T23:59:59+02:00'],
  ['lastWeek', '2025-01-05T12:00+01:00', '2024-12-23T00:00:00+01:00', '2024-12-29T23:59:59+01:00'], // over New Year
  ['thisMonth', '2024-02-29T12:00+01:00', '2024-02-01T00:00:00+01:00', '2024-02-29T23:59:59+01:00'],
  ['custom', '2024-04-02T12:00+02:00', '2024-03-26T00:00:00+01:00', '2024-04-02T23:59:59+02:00'],
])('%s at %s', (preset, now, start, end) => {
  expect(periodOf(preset, {}, dayjs(now))).toEqual({ start: seconds(start), end: seconds(end) })
})

test('dates of the operator count whole days, and an open end leaves the period out', () => {
  const day = periodBetween('2024-03-31', '2024-03-31')
  expect(day).toEqual({ start: seconds('2024-03-31T00:00+01:00'), end: seconds('2024-03-31T23:59:59+02:00') })
  expect(periodOf('custom', day)).toEqual(day)
  expect(clausesOf(day)).toEqual([{ range: { first_activity_at: { gte: day.start, lte: day.end } } }])
  expect(clausesOf(periodBetween('2024-03-31', ''))).toEqual([])
})

test('a day keeps its last hour where the clocks go back at midnight', () => {
  process.env.TZ = 'America/Santiago'
  const ends = [periodBetween('2024-04-06', '2024-04-06'), periodOf('today', {}, dayjs('2024-04-06T12:00'))]
  process.env.TZ = 'Europe/Amsterdam'
  expect(ends.map(({ end }) => end)).toEqual(Array(2).fill(seconds('2024-04-06T23:59:59-04:00')))
})

test.each([
  [0, 'No activity'],
  [0.4, 'Less than a second'],
  [1, '1 second'],
  [45.9, '45 seconds'],
  [3725, '1 hour 2 minutes'],
  [86_400, '1 day'],
  [90_061, '1 day 1 hour 1 minute'],
  [172_860, '2 days 1 minute'],
])('%d seconds are "%s"', (total, words) => expect(totalInWords(total)).toBe(words))

test('bars are measured by the longest one, or by what the operator wants', () => {
  expect([percentageOf(0, 60), percentageOf(60, 0), percentageOf(1, 3), percentageOf(7200, 3600)]).toEqual([
    0, 0, 33.3, 200,
  ])
  expect([200, 100, 99.9, 75, 50, 49.9].map(toneOf)).toEqual(['ok', 'ok', 'info', 'info', 'warn', 'bad'])
  expect([averageOf([]), averageOf([0, 60, 120])]).toEqual([0, 90])
})

test.each([
  ['/api/orders/7', 'orders/7'],
  [`/api/${'x'.repeat(31)}`, 'x'.repeat(31)],
  [`/api/${'x'.repeat(40)}`, `${'x'.repeat(31)}...`],
  [undefined, ''],
])('%s is shown as "%s"', (path, text) => expect(shortPath(path)).toBe(text))
