import { Format } from '#core/format'
import { expect, it } from 'vitest'
import { durationOf, hasOtherVersions, uptimeOf, versionLabel } from './update-texts'

it('says how long a node is up and an upgrade took', () => {
  const uptimes = { 59: '59s', 3599: '59m', 3600: '1h', 3660: '1h 1m', 86_400: '1d', 90_000: '1d 1h' }
  for (const [seconds, text] of Object.entries(uptimes))
    expect(uptimeOf(1000, (1000 + Number(seconds)) * 1000)).toBe(text)
  expect(uptimeOf(0, 1000)).toBe('-')
  const durations = { 850: '850 ms', 42_000: '42 seconds', 320_000: '5 minutes' }
  for (const [ms, text] of Object.entries(durations)) expect(durationOf(1, 1 + Number(ms))).toBe(text)
})

it('names versions by release and build, and knows whether there is another one', () => {
  const entry = { file: 'a', version: '20.4.1-0123456789abcdef012345', timestamp: 1000 }
  expect(versionLabel(entry)).toBe(`20.4.1 - 0123456789abcdef (${Format.dateTime(1000)})`)
  expect(versionLabel({ file: 'b', version: '20' })).toBe('20 -  (-)')
  expect(hasOtherVersions([entry], { current: entry.version })).toBe(false)
  expect(hasOtherVersions([entry], {})).toBe(true)
  expect(hasOtherVersions([], {})).toBe(false)
})
