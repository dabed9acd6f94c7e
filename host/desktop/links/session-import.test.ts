import { encodeHandoff, HANDOFF_URL_PREFIX } from '#libs/handoff'
import { expect, test } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createFakeRuntime } from '../../lib/runtime-fake'
import { createSessionImport } from './session-import'

const payloadOf = (...hosts: string[]) =>
  encodeHandoff(hosts.map((host) => ({ host, username: 'kim', token: `1-${host}` })))!.slice(HANDOFF_URL_PREFIX.length)

async function receive(payload: string, { button = 0, refusing = '' } = {}) {
  const { runtime, boxes, answers } = createFakeRuntime()
  const log = recordingLog()
  const done: string[] = []
  answers.push(button)
  await createSessionImport({
    dialogs: runtime.dialogs,
    vault: { save: ({ host, token }) => host !== refusing && Boolean(done.push(`vault ${host} ${token}`)) },
    registry: { remember: (host) => void done.push(`registry ${host}`) },
    manager: { openCluster: (host) => (done.push(`open ${host}`), null) },
    onSave: (host) => void done.push(`saved ${host}`),
    onRemembered: () => void done.push('changed'),
    log,
  })(payload)
  return { boxes, done, log: log.lines }
}

test('an accepted hand-over counts as a sign-in to each cluster that could be stored', async () => {
  const payload = payloadOf('a.example', 'b.example', 'c.example-')
  const { boxes, done, log } = await receive(payload, { refusing: 'a.example' })
  expect(boxes[0]!.message).toBe('Import 2 sessions from the web studio?')
  expect(boxes[0]!.buttons[boxes[0]!.cancelId!]).toBe('Cancel')
  expect(boxes[0]!.detail).toMatch(/^a\.example\nb\.example\n\nKelm Studio will sign in to these clusters /)
  expect(done).toEqual([
    'vault b.example 1-b.example',
    'registry b.example',
    'changed',
    'saved b.example',
    'open a.example',
  ])
  expect(log).toEqual(['warn: session for a.example could not be stored'])
})

test.each([
  [
    'declined',
    payloadOf('a.example'),
    1,
    ['Import 1 session from the web studio?'],
    'info: operator declined the session handoff',
  ],
  ['without a usable host', payloadOf('a.example.'), 0, [], 'warn: refusing a session handoff: no safe hosts in it'],
  ['unreadable', 'x', 0, [], 'warn: refusing a session handoff with an unusable payload'],
])('a hand-over that is %s changes nothing', async (_, payload, button, questions, line) => {
  const { boxes, done, log } = await receive(payload, { button })
  expect([boxes.map(({ message }) => message), done, log]).toEqual([questions, [], [line]])
})
