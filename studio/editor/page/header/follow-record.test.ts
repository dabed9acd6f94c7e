// @vitest-environment happy-dom
import { createApp } from 'vue'
import { expect, test, vi } from 'vitest'
import { testGround } from '../../ground/test-ground'
import { useFollowRecord } from './follow-record'

const record = (title: string) => ({ _meta: { guid: 'bp', update_hash: title }, title, tags: [] })

test('a blueprint that is renamed, removed and restored elsewhere is shown as it is', async () => {
  vi.useFakeTimers()
  const request = vi.fn(async () => record('Returns'))
  const ground = testGround({ cluster: { request } })
  const notices: string[] = []
  ground.hub.on('notifications:open', ({ body }) => notices.push(String(body)))
  ground.state.blueprint = record('Orders')
  const app = createApp({ render: () => null, setup: () => useFollowRecord(ground) })
  app.mount(document.createElement('div'))
  const aMinute = () => vi.advanceTimersByTimeAsync(60_000)

  await aMinute()
  expect([ground.state.blueprint.title, notices]).toEqual(['Returns', []])
  // Another window reports a new name at once.
  request.mockResolvedValue(record('Return desk'))
  ground.hub.emit('broadcast', { event: 'blueprint-renamed' } as never)
  await vi.advanceTimersByTimeAsync(0)
  expect(ground.state.blueprint.title).toBe('Return desk')

  request.mockRejectedValue(new Error('DOCUMENT_NOT_FOUND'))
  await aMinute()
  await aMinute()
  expect(notices).toEqual([expect.stringContaining('was removed')])
  // After a save the operator is told again that the blueprint was removed.
  ground.hub.emit('bp:save:completed', {} as never)
  await vi.advanceTimersByTimeAsync(0)
  expect([ground.state.blueprint.title, notices.length]).toEqual(['Return desk', 2])

  request.mockResolvedValue(record('Returns'))
  await aMinute()
  expect(notices.at(-1)).toContain('was restored')
  app.unmount()
  vi.useRealTimers()
})
