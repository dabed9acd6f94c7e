import { expect, test } from 'vitest'
import { PALETTE, PRODUCTION_COLOR, clusterColor, normalizeClusterColor } from './cluster-color'

test('only six digits are a colour', () => {
  expect(normalizeClusterColor('  #ABCDEF ')).toBe('#abcdef')
  for (const other of ['#abc', 'red', '#abcdef80', '#abcdeg', 0xabcdef, null]) {
    expect(normalizeClusterColor(other)).toBe('')
  }
})

test.each([
  ['abc', {}, '#eab308', false],
  ['LocalHost', {}, '#8b5cf6', false],
  // Hashes to the one number that has no positive twin in 32 bits.
  ['polygenelubricants', {}, PALETTE[8], false],
  ['abc', { production: true }, PRODUCTION_COLOR, true],
  ['abc', { production: 'true' }, '#eab308', false],
  ['abc', { production: true, configuredColor: '#00FF00' }, '#00ff00', true],
  ['abc', { configuredColor: 'green' }, '#eab308', false],
  ['', { production: true }, PALETTE[0], false],
] as const)('%s with %j is %s', (host, options, color, production) => {
  expect(clusterColor(host, options)).toEqual({ color, production })
})
