import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createFakeRuntime } from '../lib/runtime-fake'
import { createSettings } from '../lib/settings'
import { recordingLog, temporaryFolder } from '../lib/test-tools'
import { lostFiles, lostSignIns, tellLosses } from './losses'

test('a file that holds something else than it should is lost as well', () => {
  const folder = temporaryFolder()
  for (const [name, text] of Object.entries({ settings: '{"values":{}}', clusters: '{}', sessions: 'null' }))
    writeFileSync(join(folder, `${name}.json`), text)
  expect(lostFiles((name) => join(folder, name))).toEqual([
    expect.stringContaining('list of your clusters'),
    expect.stringContaining('sign-ins'),
  ])
})

test('sign-ins behind a locked keyring are not told as damage', async () => {
  const folder = temporaryFolder()
  const { runtime, boxes } = createFakeRuntime()
  const settings = createSettings({ path: join(folder, 'settings.json'), log: recordingLog() })
  const told = { dialogs: runtime.dialogs, settings, folder, win: runtime.windows.create({}) }
  const vault = {
    list: () => ['a.example', 'b.example'].map((host) => ({ host, username: '' })),
    get: () => null,
    isLocked: () => true,
  }
  await tellLosses(lostSignIns(vault), told)
  await tellLosses(lostSignIns({ ...vault, isLocked: () => false }), told)
  const [locked, damaged] = boxes.map(({ message, detail }) => `${message} ${detail}`)
  expect(locked).toMatch(/Your sign-ins to a.example and b.example are back once you unlock the keyring/)
  expect(locked).not.toMatch(/[Dd]amaged|sign in there again/)
  expect(damaged).toMatch(/sign in there again.*Damaged/s)
})
