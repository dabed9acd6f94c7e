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
