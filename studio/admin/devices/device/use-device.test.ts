// @vitest-environment happy-dom
import { ClusterInfo } from '#core/cluster/cluster-info'
import { NoAnswerError } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, type App } from 'vue'
import { ClusterHome } from '../model/cluster-home'
import { deviceFrom } from '../model/records'
import { useDevice } from './use-device'

let page: ReturnType<typeof useDevice>
let app: App

beforeEach(() => {
  app = createApp({
    setup() {
      page = useDevice(() => 'lamp')
      return () => null
    },
  })
})
afterEach(() => {
  app.unmount()
  vi.restoreAllMocks()
})
const open = () => app.mount(document.createElement('div'))

test('a cluster that does not answer is not taken for one without home automation', async () => {
  vi.spyOn(ClusterInfo, 'loadInfo').mockResolvedValue(null)
  open()
  await vi.waitFor(() => expect(page.record.error).toEqual(new NoAnswerError()))
  expect(page.hasHomeAutomation).toBe(true)
})

test('a device that is found while its page waits is there', async () => {
  vi.spyOn(ClusterInfo, 'hasHomeAutomation').mockResolvedValue(true)
  vi.spyOn(ClusterSocket, 'subscribe').mockResolvedValue(undefined)
  vi.spyOn(ClusterSocket, 'unsubscribe').mockResolvedValue(undefined)
  const lamp = deviceFrom({ id: 'lamp' })
  vi.spyOn(ClusterHome, 'device').mockRejectedValueOnce(new Error('DOCUMENT_NOT_FOUND')).mockResolvedValue(lamp)
  open()
  await vi.waitFor(() => expect(page.isNotFound).toBe(true))
  eventhub.emit('broadcast', {
    channel_id: 'homeassistdevices:updates:lamp',
    event: 'homeassist_device',
    message: { device: { id: 'lamp' } },
  })
  await vi.waitFor(() => expect(page.record).toMatchObject({ value: lamp, error: null }))
})
