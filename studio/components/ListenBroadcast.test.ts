// @vitest-environment happy-dom
import { ClusterSocket } from '#core/cluster-socket'
import { eventhub } from '#core/eventhub'
import { expect, test, vi } from 'vitest'
import { createApp, h, nextTick, ref } from 'vue'
import ListenBroadcast from './ListenBroadcast.vue'

test('follows one channel for as long as it is on the page, and names every broadcast', async () => {
  const frames: string[] = []
  vi.spyOn(ClusterSocket, 'subscribe').mockImplementation(async (channel) => void frames.push(`+${channel}`))
  vi.spyOn(ClusterSocket, 'unsubscribe').mockImplementation(async (channel) => void frames.push(`-${channel}`))
  const heard: unknown[] = []
  const hear = (name: string) => (broadcast: object) => heard.push([name, broadcast])
  const channel = ref('one')
  const app = createApp(() =>
    h(ListenBroadcast, {
      modelValue: channel.value,
      onSubscriberListUpdate: hear('subscriber-list-update'),
      onDragginglinereset: hear('dragginglinereset'),
      onLog: hear('log'),
    }),
  )
  app.mount(document.createElement('div'))

  const broadcasts = [
    { channel_id: 'one', event: 'subscriber_list_update' },
    { channel_id: 'one', event: 'dragginglinereset' },
    { channel_id: 'another', event: 'log', message: 'line' },
    { channel_id: 'one' },
  ]
  for (const broadcast of broadcasts) eventhub.emit('broadcast', broadcast)
  expect(heard).toEqual([
    ['subscriber-list-update', broadcasts[0]],
    ['dragginglinereset', broadcasts[1]],
    ['log', broadcasts[2]],
  ])

  eventhub.emit('connection:state', 'closed')
  eventhub.emit('connection:state', 'open')
  channel.value = 'two'
  await nextTick()
  app.unmount()
  eventhub.emit('connection:state', 'open')
  expect(frames).toEqual(['+one', '-one', '+one', '-one', '+two', '-two'])
})
