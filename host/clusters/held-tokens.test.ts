import type { Page, Sender } from '#runtime/types'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createFakeRuntime } from '../lib/runtime-fake'
import { recordingLog, temporaryFolder } from '../lib/test-tools'
import type { HostBridge } from '../lib/types'
import { registerHeldTokens } from './held-tokens'
import { createVault } from './vault'

test('a window is that of who signed in there, whoever signs in elsewhere', () => {
  const { secrets } = createFakeRuntime().runtime
  const path = join(temporaryFolder(), 'sessions.json')
  const open = () => createVault({ path, secrets, log: recordingLog() })
  open().save({ host: 'A.example', username: 'ada', token: 'first' })
  // The next run reads what this one has saved.
  const vault = open()
  let hold = (_from: Sender, _token: string): unknown => null
  const handle = ((name: string, answer: typeof hold) =>
    name === 'holdToken' && (hold = answer)) as HostBridge['handle']
  let isOfSavedUser = (_page: Page, _host: string) => false
  registerHeldTokens({ handle, identifyBy: (test) => void (isOfSavedUser = test) } as HostBridge, vault)
  const [ada, eve, nobody] = [{}, {}, {}] as Page[]
  const signedIn = () => [ada, eve, nobody].map((page) => isOfSavedUser(page!, 'a.example'))

  hold({ page: ada!, frame: null }, `1-${vault.get('a.example')!.token}`)
  expect(signedIn()).toEqual([true, false, false])
  vault.save({ host: 'a.example', username: 'eve', token: '1-second' })
  hold({ page: eve!, frame: null }, '1-second')
  expect(signedIn()).toEqual([false, true, false])
  vault.save({ host: 'a.example', username: 'ada', token: '1-third' })
  expect(signedIn()).toEqual([true, false, false])
  vault.remove('a.example')
  expect(signedIn()).toEqual([false, false, false])
})
