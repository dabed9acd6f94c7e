import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { Blueprint } from '../blueprints/records'
import { createCluster } from '../server'
import type { Stored } from '../store'
import { openWindow, play, tokenFor, type Frame } from '../test-client'

vi.setConfig({ testTimeout: 20_000 })
const cluster = createCluster({ address: '127.0.19.4', port: 0, quiet: true })
type Window = Awaited<ReturnType<typeof openWindow>>
let [robin, tomas]: Window[] = []
let guid: string

beforeAll(async () => {
  await cluster.start()
  robin = await openWindow(cluster.url, await tokenFor(cluster.url))
  tomas = await openWindow(cluster.url, await tokenFor(cluster.url, 'tomas'))
  const { result } = await robin.request('POST', 'blueprints/search', { body: { limit: -1 } })
  guid = (result as Stored<Blueprint>[]).find(({ title }) => title === 'Order intake')!._meta.guid
  robin.send({ method: 'subscribe', channel: `blueprintactions:updates:${guid}` })
  await robin.request('GET', 'info')
})
afterAll(() => cluster.stop())

const members = async () => {
  const { result } = await robin!.request('GET', `blueprintactions/users/list/${guid}`)
  return (result as { members: { username: string; websocket_id: string }[] }).members
}
async function heard() {
  const { broadcast } = (await robin!.next((frame: Frame) => 'broadcast' in frame)) as {
    broadcast: { event: string; websocket_id: string; message: Record<string, unknown> }
  }
  return broadcast
}

it('names who sends what, whoever the message says it is from, and forgets a window that is gone', async () => {
  const told = (event: string) => ({
    event,
    websocket_id: tomas!.id,
    message: expect.objectContaining({ websocket_id: tomas!.id, username: 'tomas' }),
  })
  await tomas!.request('POST', `blueprintactions/users/join/${guid}`)
  await tomas!.request('POST', `blueprintactions/users/join/${guid}`)
  expect([await heard(), await heard()]).toMatchObject([told('user-joined'), told('user-joined')])
  expect(await members()).toMatchObject([{ username: 'tomas', websocket_id: tomas!.id }])

  const message = { x: 1, username: 'demo', websocket_id: robin!.id }
  await tomas!.request('POST', `blueprintactions/realtime/${guid}`, { body: { event: 'marker', message } })
  expect(await heard()).toMatchObject(told('marker'))
  tomas!.close()
  expect(await heard()).toMatchObject(told('user-left'))
  expect(await members()).toEqual([])
})

it('has Ines at work in the first blueprint while the cluster is not quiet', async () => {
  await play(cluster.url, 'quiet', { on: false })
  expect(await heard()).toMatchObject({
    event: 'user-position-update',
    message: { heartbeat: true, username: 'ines', websocket_id: 'dev-ines' },
  })
  expect(await members()).toMatchObject([{ username: 'ines', websocket_id: 'dev-ines' }])
  await play(cluster.url, 'quiet')
})
