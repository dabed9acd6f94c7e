import { ClusterInfo } from '#core/cluster/cluster-info'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { useHome, type Home } from './use-home'

const settle = () => new Promise((resolve) => setTimeout(resolve))
const device = (id: string, more: object = {}) => ({ id, adopted: true, available: true, state: {}, ...more })

let listed: object[]
/** Holds back the next answer of the list until it is called. */
let answerList: (() => void) | null
let reads: number
let scope: EffectScope
const onReport = vi.fn()

beforeEach(() => {
  listed = [device('lamp', { state: { power: false } })]
  answerList = null
  reads = 0
  onReport.mockClear()
  vi.spyOn(ClusterInfo, 'hasHomeAutomation').mockResolvedValue(true)
  vi.spyOn(ClusterSocket, 'subscribe').mockResolvedValue(undefined)
  vi.spyOn(ClusterSocket, 'unsubscribe').mockResolvedValue(undefined)
  vi.spyOn(ClusterRest, 'request').mockImplementation(async (_method, path) => {
    if (path.endsWith('/status')) return { adapters: [{ name: 'zigbee', connected: true }] }
    reads++
    const answer = { devices: listed }
    if (answerList) await new Promise<void>((resolve) => (answerList = resolve))
    return answer
  })
  scope = effectScope()
})
afterEach(() => {
  scope.stop()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const open = (): Home => scope.run(() => useHome({ onReport }))!
const report = (id: string, state: object, more: object = {}) =>
  eventhub.emit('broadcast', {
    channel_id: 'homeassistdevices:updates:all',
    event: 'homeassist_device',
    message: { device: device(id, { state }), capability: 'power', value: true, changed: true, at: 1, ...more },
  })
const stateOf = (home: Home, id: string) => home.devices.find((one) => one.id === id)?.state

test('follows what devices report, and marks for a moment what has changed', async () => {
  const home = open()
  await settle()
  vi.useFakeTimers()
  report('lamp', { power: true }, { changed: false })
  expect([stateOf(home, 'lamp'), home.isRecent('lamp')]).toEqual([{ power: true }, false])
  report('lamp', { power: false })
  expect([stateOf(home, 'lamp'), home.isRecent('lamp'), onReport.mock.calls.length]).toEqual([
    { power: false },
    true,
    2,
  ])
  vi.advanceTimersByTime(2_500)
  expect([home.isRecent('lamp'), reads]).toEqual([false, 1])
})

test('a report that comes while the list is read is newer than the list', async () => {
  answerList = () => {}
  const home = open()
  await settle()
  report('lamp', { power: true })
  answerList()
  await settle()
  expect([stateOf(home, 'lamp'), reads]).toEqual([{ power: true }, 1])
})

test('fifty unknown devices cost two reads', async () => {
  const home = open()
  await settle()
  reads = 0
  answerList = () => {}
  const all = Array.from({ length: 50 }, (_, i) => `new-${i}`)
  report(all[0]!, {})
  await settle()
  for (const id of all.slice(1)) report(id, {})
  listed = all.map((id) => device(id))
  const answer = answerList
  answerList = null
  answer()
  await settle()
  expect([reads, home.devices.length]).toEqual([2, 50])
})

test('says why there are no devices, and follows the reports once another try succeeds', async () => {
  const request = vi.mocked(ClusterRest.request)
  const works = request.getMockImplementation()!
  request.mockImplementation(async (method, path, options) => {
    if (path.includes('/devices')) throw new Error('INTERNAL_ERROR')
    return works(method, path, options)
  })
  const home = open()
  await settle()
  report('lamp', { power: true })
  await settle()
  expect([home.wasRead, home.error]).toEqual([false, new Error('INTERNAL_ERROR')])

  request.mockImplementation(works)
  await home.load()
  report('lamp', { power: true })
  expect([home.error, stateOf(home, 'lamp')]).toEqual([null, { power: true }])
})

test('what was reported while the connection was lost is read', async () => {
  const home = open()
  await settle()
  eventhub.emit('connection:state', 'closed')
  listed = [device('lamp', { state: { power: 'later' } }), device('door')]
  eventhub.emit('connection:state', 'open')
  eventhub.emit('site:online')
  await settle()
  expect([stateOf(home, 'lamp'), home.devices.length]).toEqual([{ power: 'later' }, 2])
})

test('a cluster without home automation is not asked for devices', async () => {
  vi.mocked(ClusterInfo.hasHomeAutomation).mockResolvedValue(false)
  ClusterInfo.info = {}
  const home = open()
  await settle()
  ClusterInfo.info = null
  expect([home.hasHomeAutomation, home.wasRead, reads]).toEqual([false, true, 0])
  expect(ClusterSocket.subscribe).not.toHaveBeenCalled()
})
