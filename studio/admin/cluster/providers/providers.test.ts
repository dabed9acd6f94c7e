import { expect, test } from 'vitest'
import {
  detailPairs,
  purposeName,
  reportingWarning,
  signalsFor,
  summaryFor,
  testedAgo,
  valuesOf,
  type ServiceProviderRecord,
} from './providers'

const provider = (more: Partial<ServiceProviderRecord>): ServiceProviderRecord => ({
  _meta: { guid: 'p' },
  name: 'shop',
  type: 'stripe',
  ...more,
})

test('a provider shows its failure first, then what is worst; every other fact is a chip', () => {
  const failing = provider({
    state: 'failing',
    last_error: 'refused',
    last_details: { version: '7', mode: 'test', note: 'Ask Ines', details_submitted: false, charges_enabled: true },
    probe: { mode: 'live', key_mode_mismatch: true },
  })
  expect(signalsFor(failing).map(({ label }) => label)).toEqual([
    'Test failed',
    'Keys are from different modes',
    'Live mode',
    'Stripe onboarding unfinished',
    'Note',
  ])
  expect(detailPairs(failing)).toEqual([
    { text: 'charges enabled: true', isIdentity: false },
    { text: 'version: 7', isIdentity: true },
  ])
  expect(summaryFor(failing, 0)).toBe('7 · refused · never tested')
})

test.each([
  [-5, '0s'],
  [59, '59s'],
  [60, '1m'],
  [3600, '1h'],
  [86_400, '1d'],
])('a test %i seconds ago', (passed, text) => {
  expect(testedAgo(provider({ last_tested_at: 1000 }), 1000 + passed)).toBe(`tested ${text} ago`)
})

test.each([
  [{ healthy: false, missing: [] }, null],
  [{ healthy: true, missing: ['errors'] }, null],
  [
    { missing: ['errors', 'x'], source: 'provider:ops' },
    ['notice', 'Right now, error-level failures are reported nowhere, and x is not configured.', 'the ops provider'],
  ],
  [
    { missing: ['warnings'], reports_crashes: false },
    ['danger', expect.stringMatching(/healthy one\. Right now, warnings are reported nowhere\.$/), 'cluster settings'],
  ],
])('what the cluster cannot report: %j', (health, expected) => {
  const warning = reportingWarning(health)
  expect(warning && [warning.tone, warning.text, warning.source]).toEqual(expected)
})

test('a secret is sent only when it was entered, everything else as it is stored by now', () => {
  const fields = [
    { name: 'host', default: 'localhost' },
    { name: 'port', default: 6379 },
    { name: 'tls', kind: 'bool' },
    ...['kept', 'opened', 'cleared', 'replaced'].map((name) => ({ name, secret: true, default: 'x' })),
  ]
  const entered = { port: '6380', opened: undefined, cleared: '', replaced: 'new' }
  expect(valuesOf(fields, { host: 'cache', port: 1 }, entered)).toEqual({
    host: 'cache',
    port: '6380',
    cleared: '',
    replaced: 'new',
  })
})

test.each([
  ['payments_default', 'Payments'],
  ['own_purpose', 'own purpose'],
  // A cluster may leave the purpose out. The other rows have to be readable all the same.
  [undefined, ''],
])('a provider is there for %s', (purpose, name) => expect(purposeName(purpose!)).toBe(name))
