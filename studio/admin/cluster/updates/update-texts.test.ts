import { Format } from '#core/text/format'
import { expect, it } from 'vitest'
import { durationOf, hasOtherVersions, versionLabel } from './update-texts'

it('says how long an upgrade took', () => {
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
