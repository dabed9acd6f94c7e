// @vitest-environment happy-dom
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/hub'
import { beforeEach, expect, test, vi } from 'vitest'
import { askAhead, takeAhead } from './ahead'
import { updatesOf } from '#core/blueprints/blueprint-channel'

const GUID = `${'0'.repeat(64)}b01`
const page = (name: string, search = '') => ({ pathname: `/a.example/blueprints/view/${name}`, search })
const edit = { channel_id: updatesOf(GUID), event: 'guid-unsaved' }

const heard: string[] = []
beforeEach(() => {
  heard.length = 0
  ClusterRest.customHost = 'a.example'
  localStorage.setItem('a.example:blueprint-guid:short', GUID)
  vi.spyOn(ClusterSocket, 'subscribe').mockImplementation(async (channel) => void heard.push(channel))
  vi.spyOn(ClusterSocket, 'request').mockResolvedValue({ _meta: { guid: GUID } })
  vi.spyOn(ClusterRest, 'request').mockImplementation(async (_method, path) => {
    heard.push(path)
    return { hits: 1, results: [{ type: 'value_default' }] } as never
  })
})

test.each([
  { what: 'the blueprint of the address', asked: page(GUID), isTaken: true },
  { what: 'a short id that this device knows', asked: page('short'), isTaken: true },
  { what: 'one that was edited since', asked: page(GUID), broadcast: edit, isTaken: false },
  { what: 'one of which nothing was heard for a while', asked: page(GUID), isLost: true, isTaken: false },
  { what: 'one to which somebody came', asked: page(GUID), broadcast: { ...edit, event: 'joined' }, isTaken: true },
  { what: 'another one', asked: page(`${'1'.repeat(64)}b01`), isTaken: false },
  { what: 'its published blocks', asked: page(GUID, '?production=true'), isTaken: false },
  { what: 'a page without a blueprint', asked: { pathname: '/a.example/home', search: '' }, isTaken: false },
])('for $what the answer is taken: $isTaken', async ({ asked, broadcast, isLost, isTaken }) => {
  await askAhead(asked)
  if (broadcast) eventhub.emit('broadcast', broadcast)
  if (isLost) eventhub.emit('connection:state', 'closed')
  const ahead = takeAhead(GUID, false)
  expect(ahead !== null).toBe(isTaken)
  expect(takeAhead(GUID, false)).toBe(null)
  if (!ahead) return
  expect(await ahead.rows).toEqual([{ type: 'value_default' }])
  // Subscribed first, then asked: otherwise a change between the two would be missed.
  expect(heard).toEqual([updatesOf(GUID), 'blueprintactions/search?production=false'])
})
