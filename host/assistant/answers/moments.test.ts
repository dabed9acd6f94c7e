/*
 * Tests how written times are told from other values, and how they read on the clocks of a time
 * zone.
 */
import { expect, test } from 'vitest'
import { allTimes, knownZone, toMs, wallOf } from './moments'

// The size of a number decides its unit: below 1e11 it is seconds, from 1e14 on microseconds, and
// milliseconds in between.
test.each([
  [1_700_000_000, 1_700_000_000_000],
  [1_700_000_000_000, 1_700_000_000_000],
  [1_700_000_000_000_000, 1_700_000_000_000],
  [99, 99_000],
  ['2026-09-01', Date.UTC(2026, 8, 1)],
  ['2026-09-01T02:00+02:00', Date.UTC(2026, 8, 1)],
  ['Sept 1', null],
  ['2026-99-01', null],
  // No calendar goes that far.
  [1e300, null],
  [null, null],
])('%s is the time %s', (value, ms) => {
  expect(toMs(value)).toBe(ms)
})

test('years and counts are no times', () => {
  const lists = [[2024, 2025], [], ['2026-09-01', 1_700_000_000], ['2026-09-01', null]]
  expect(lists.map(allTimes)).toEqual([false, false, true, false])
})

// In spring the clock goes from 01:59 to 03:00, and in autumn from 02:59 back to 02:00, so an
// offset fixed for the day would fail. St John's was three and a half hours behind, which rules
// out whole hours only.
test('clocks are right on the days when they change', () => {
  const said = ['2026-03-29T00:59Z', '2026-03-29T01:00Z', '2026-10-25T00:59Z', '2026-10-25T01:00Z', '2026-10-25T23:00Z']
  const shown = said.map((time) => wallOf(Date.parse(time), 'Europe/Amsterdam').toISOString().slice(5, 16))
  expect(shown).toEqual(['03-29T01:59', '03-29T03:00', '10-25T02:59', '10-25T02:00', '10-26T00:00'])
  expect(wallOf(0, 'America/St_Johns').toISOString()).toBe('1969-12-31T20:30:00.000Z')
  expect(['Europe/Amsterdam', 'Mars/Olympus', '../etc', '', 5].map(knownZone)).toEqual([
    'Europe/Amsterdam',
    null,
    null,
    null,
    null,
  ])
})
