import { expect, test } from 'vitest'
import { CLUSTER, createWorld } from './test-assistant'

test('a consent to plans without a question counts for who gave it, and for nobody after them', async () => {
  const who = { user: 'u1', username: 'ann' }
  const stored: Record<string, unknown> = {}
  const settings = {
    get: (key: string) => stored[key] ?? null,
    set: (key: string, value: unknown) => Boolean((stored[key] = value)),
  }
  const assistant = createWorld().openStudio({ settings, userOf: () => who })
  const startsAlone = async () => (await assistant.status(CLUSTER)).autoStart
  assistant.setAutoStart(CLUSTER, true)
  expect(await startsAlone()).toBe(true)
  Object.assign(who, { user: 'u2', username: 'bob' })
  expect(await startsAlone()).toBe(false)
  // Nor can they take it back.
  assistant.setAutoStart(CLUSTER, false)
  Object.assign(who, { user: 'u1', username: 'ann' })
  expect(await startsAlone()).toBe(true)
  assistant.setAutoStart(CLUSTER, false)
  expect(await startsAlone()).toBe(false)
})
