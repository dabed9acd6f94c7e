import { expect, test, vi } from 'vitest'
import { createKelmClient } from './client'

test('a change that waits behind slow requests is never sent after a stop, and holds up nothing', async () => {
  const answers: (() => void)[] = []
  const sent: unknown[] = []
  vi.spyOn(globalThis, 'fetch').mockImplementation((_, init) => {
    sent.push(init?.method)
    return new Promise((resolve) => void answers.push(() => resolve(new Response('{}'))))
  })
  const client = createKelmClient({ baseUrl: 'http://a.example', token: 'x' })
  const slow = Array.from({ length: 6 }, () => client.read('GET', 'blueprints'))
  const stop = new AbortController()
  const change = client.write('POST', 'blueprints', {}, stop.signal)
  const next = client.write('PUT', 'blueprints')
  stop.abort()
  await expect(change).rejects.toThrow('This was stopped. Nothing more was changed.')
  while (sent.length < 7 || answers.length) {
    answers.shift()?.()
    await new Promise(setImmediate)
  }
  await Promise.all([...slow, next])
  expect(sent).toEqual([...slow.map(() => 'GET'), 'PUT'])
})
