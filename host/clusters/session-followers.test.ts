import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSessionFollowers } from './session-followers'

const ANN = { username: 'ann', user: 'u1' }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function start() {
  const told: string[] = []
  const note = (what: string) => (host: string) => void told.push(`${what} ${host}`)
  const sessions = createSessionFollowers([{ saved: note('saved'), removed: note('removed'), forget: note('forget') }])
  return { sessions, told }
}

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
  sessions.beforeSave('b.example', { username: 'bob', user: 'u2' })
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
  sessions.beforeSave('A.example', { username: 'bob', user: 'u2' })
  sessions.onSave('a.example')
  expect(told).toEqual(['forget a.example', 'saved a.example'])
})
