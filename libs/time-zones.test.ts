import { expect, test } from 'vitest'
import { isTimeZone, nextSpan, spanStart, timeOf, type SpanName } from './time-zones'

const iso = (time: number) => new Date(time).toISOString().slice(0, 16)

test.each<[zone: string, span: SpanName, time: string, start: string, next: string]>([
  ['Europe/Amsterdam', 'day', '2026-03-29T21:59Z', '2026-03-28T23:00', '2026-03-29T22:00'],
  ['Europe/Amsterdam', 'day', '2026-10-25T22:59Z', '2026-10-24T22:00', '2026-10-25T23:00'],
  // The hour from two to three comes twice.
  ['Europe/Amsterdam', 'hour', '2026-10-25T00:30Z', '2026-10-25T00:00', '2026-10-25T01:00'],
  ['Europe/Amsterdam', 'hour', '2026-10-25T01:30Z', '2026-10-25T01:00', '2026-10-25T02:00'],
  ['Europe/Amsterdam', 'week', '2026-03-29T12:00Z', '2026-03-22T23:00', '2026-03-29T22:00'],
  ['Europe/Amsterdam', 'month', '2026-10-31T23:30Z', '2026-10-31T23:00', '2026-11-30T23:00'],
  ['America/New_York', 'year', '2026-01-01T04:59Z', '2025-01-01T05:00', '2026-01-01T05:00'],
  // This day begins at one o'clock.
  ['Africa/Cairo', 'day', '2026-04-24T12:00Z', '2026-04-23T22:00', '2026-04-24T21:00'],
  ['Asia/Kathmandu', 'hour', '2026-01-01T00:20Z', '2026-01-01T00:15', '2026-01-01T01:15'],
])('%s: the %s of %s begins at %s', (zone, span, time, start, next) => {
  const began = spanStart(Date.parse(time), span, zone)
  expect([iso(began), iso(nextSpan(began, span, zone))]).toEqual([start, next])
})

test('a clock shows an hour twice, or never', () => {
  const at = (shown: string) => iso(timeOf(Date.parse(`${shown}Z`), 'Europe/Amsterdam'))
  expect(['2026-10-25T02:30', '2026-03-29T02:30'].map(at)).toEqual(['2026-10-25T00:30', '2026-03-29T01:30'])
  expect(['Europe/Amsterdam', 'UTC', 'Mars/Olympus', '', 5].map(isTimeZone)).toEqual([true, true, false, false, false])
})
