import { expect, test } from 'vitest'
import type { LocatedEngine } from './locator'
import { createSetup } from './setup'

const found = { state: 'found', path: '/bin/x', version: '1.0.0', checked: true } as const
test.each<[LocatedEngine, boolean, object, string | null, boolean]>([
  [{ state: 'not-installed', unsupported: true }, true, { state: 'unsupported' }, null, false],
  [{ state: 'not-installed' }, true, { state: 'not-installed' }, null, false],
  [{ state: 'untrusted', path: '/x' }, true, { state: 'untrusted' }, null, false],
  [{ ...found, checked: false, reason: 'refused' }, false, { state: 'not-signed-in' }, '/bin/x', false],
  [
    { ...found, checked: false, reason: 'refused' },
    true,
    { state: 'version-unchecked', reason: 'refused' },
    '/bin/x',
    false,
  ],
  [found, true, { state: 'ready' }, '/bin/x', true],
])('%j, signed in %s: %j', async (located, isSignedIn, status, path, mayRun) => {
  const setup = createSetup({ locate: async () => located, signedIn: async () => isSignedIn, forgetSignIn() {} })
  expect(await setup.status()).toEqual(status)
  expect(await setup.locate()).toBe(path)
  expect((await setup.engine()) !== null).toBe(mayRun)
})
