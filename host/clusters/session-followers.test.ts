import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createJsonFile } from '../lib/json-file'
import { recordingLog, temporaryFolder } from '../lib/test-tools'
import { areLeavers, createSessionFollowers } from './session-followers'

const ANN = { username: 'ann', user: 'u1' }
const BOB = { username: 'bob', user: 'u2' }
const NOBODY = { username: '', user: '' }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** `folder`: that of a studio which was killed. `signedIn`: the clusters with a saved session. */
function start({ folder = temporaryFolder(), signedIn = [] as string[] } = {}) {
  const told: string[] = []
  const note = (what: string) => (host: string) => void told.push(`${what} ${host}`)
  const path = join(folder, 'signed-out.json')
  const sessions = createSessionFollowers(
    [{ saved: note('saved'), removed: note('removed'), forget: note('forget') }],
    {
      kept: createJsonFile({ path, what: 'sign-outs', log: recordingLog(), isValid: areLeavers }),
      hasSession: (host) => signedIn.includes(host),
    },
  )
  return { sessions, told, folder }
}
/** No timer of the studio fires any more. */
const kill = () => void vi.clearAllTimers()

test('a removed session stops its services at once; what they keep goes only when nothing can be undone', () => {
  const { sessions, told } = start()
  sessions.onRemove('A.example', ANN, { forget: true })
  sessions.onRemove('b.example', ANN, { forget: true })
  sessions.onRemove('c.example', ANN, { forget: false })
  expect(told.splice(0)).toEqual(['removed a.example', 'removed b.example', 'removed c.example'])
  vi.advanceTimersByTime(5000)
  sessions.onSave('a.example')
  vi.advanceTimersByTime(60_000)
  expect(told).toEqual(['saved a.example', 'forget b.example'])
})

test('who begins to sign in again soon finds everything, however long that takes; who does not come back leaves nothing', () => {
  const { sessions, told } = start()
  const hosts = ['a.example', 'b.example', 'c.example']
  for (const host of hosts) sessions.onRemove(host, ANN, { forget: true })
  told.length = 0
  vi.advanceTimersByTime(30_000)
  for (const host of hosts) sessions.awaitUser(host)
  // The password has to be found, and the cluster answers slowly.
  vi.advanceTimersByTime(30 * 60_000)
  expect(told).toEqual([])
  sessions.beforeSave('a.example', ANN)
  sessions.onSave('a.example')
  sessions.beforeSave('b.example', BOB)
  expect(told.splice(0)).toEqual(['saved a.example', 'forget b.example'])
  vi.advanceTimersByTime(24 * 60 * 60_000)
  expect(told).toEqual(['forget c.example'])
  // Nobody had left.
  sessions.awaitUser('a.example')
  vi.advanceTimersByTime(24 * 60 * 60_000)
  expect(told).toEqual(['forget c.example'])
})

test('who gives up signing in again is back to the minute', () => {
  const { sessions, told } = start()
  sessions.onRemove('a.example', ANN, { forget: true })
  sessions.awaitUser('a.example')
  vi.advanceTimersByTime(30 * 60_000)
  sessions.awaitNobody('a.example')
  sessions.awaitNobody('b.example')
  vi.advanceTimersByTime(59_000)
  expect(told).toEqual(['removed a.example'])
  vi.advanceTimersByTime(1000)
  expect(told).toEqual(['removed a.example', 'forget a.example'])
})

test('a sign-out holds also when the application ends right after it', () => {
  const { sessions, told } = start()
  sessions.onRemove('a.example', ANN, { forget: true })
  sessions.stop()
  vi.advanceTimersByTime(60_000)
  expect(told).toEqual(['removed a.example', 'forget a.example'])
})

test('who signs in after somebody else has signed out leaves nothing of theirs behind', () => {
  const { sessions, told } = start()
  sessions.onRemove('a.example', ANN, { forget: true })
  sessions.beforeSave('A.example', { username: 'ann', user: '' })
  expect(told.splice(0)).toEqual(['removed a.example'])
  sessions.onRemove('a.example', ANN, { forget: true })
  sessions.beforeSave('A.example', BOB)
  sessions.onSave('a.example')
  expect(told).toEqual(['removed a.example', 'forget a.example', 'saved a.example'])
})

test('a studio that was killed right after a sign-out finishes it at its next start', () => {
  const first = start()
  for (const host of ['a.example', 'b.example', 'c.example']) first.sessions.onRemove(host, ANN, { forget: true })
  first.sessions.onRemove('ended.example', ANN, { forget: false })
  first.sessions.beforeSave('b.example', ANN)
  kill()
  // On c.example the user was just signing in again.
  const { sessions, told } = start({ folder: first.folder, signedIn: ['b.example', 'c.example'] })
  vi.advanceTimersByTime(59_000)
  expect(told).toEqual([])
  vi.advanceTimersByTime(1000)
  expect(told).toEqual(['forget a.example'])
  // Sessions that only end later take nothing with them.
  sessions.onRemove('c.example', ANN, { forget: false })
  kill()
  const last = start({ folder: first.folder })
  vi.advanceTimersByTime(24 * 60 * 60_000)
  expect(last.told).toEqual([])
})

test('who signs in again after the studio was killed finds everything, and a second killing changes nothing', () => {
  const { sessions, folder } = start()
  sessions.onRemove('a.example', ANN, { forget: true })
  sessions.onRemove('b.example', ANN, { forget: true })
  kill()
  start({ folder })
  kill()
  const { sessions: again, told } = start({ folder })
  again.beforeSave('a.example', ANN)
  again.beforeSave('b.example', BOB)
  expect(told).toEqual(['forget b.example'])
  vi.advanceTimersByTime(60_000)
  expect(told).toEqual(['forget b.example'])
})

test('a sign-out without a session takes nothing: what is there may be of somebody whose session merely ended', () => {
  const { sessions, told } = start()
  sessions.onRemove('a.example', ANN, { forget: false })
  sessions.onRemove('a.example', NOBODY, { forget: true })
  // A second window of the same user signs out.
  sessions.onRemove('b.example', ANN, { forget: true })
  sessions.onRemove('b.example', NOBODY, { forget: true })
  sessions.beforeSave('b.example', ANN)
  vi.advanceTimersByTime(60_000)
  expect(told.filter((what) => what.startsWith('forget'))).toEqual([])
})
