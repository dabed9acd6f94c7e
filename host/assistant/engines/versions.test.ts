import { expect, it } from 'vitest'
import { compareVersions, parseVersion, versionVerdict } from './versions'

it.each([
  ['2.1.261', 'ok'],
  ['2.1.1000', 'ok'],
  ['2.0.999', 'old'],
  ['2.1.300', 'refused'],
  ['1.0.0', 'refused'],
  ['2.1.261 ', 'unknown'],
  ['v2.1.261', 'unknown'],
  [null, 'unknown'],
])('version %j is %s', (version, verdict) => {
  expect(versionVerdict(version, { min: '2.1.261', refused: ['2.1.300', '1.0.0'] })).toBe(verdict)
})

it('finds a version in a text, and compares by numbers', () => {
  expect(['codex-cli 0.155.1', '1.2.3.4', '7.1'].map(parseVersion)).toEqual(['0.155.1', '1.2.3', null])
  expect(['1.10.0', '1.9.9', '1.2', '1.2.0'].toSorted(compareVersions)).toEqual(['1.2', '1.2.0', '1.9.9', '1.10.0'])
})
