// @vitest-environment happy-dom
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import { expect, test, vi } from 'vitest'
import { createApp, h, nextTick, ref } from 'vue'
import ListenBroadcast from './ListenBroadcast.vue'

test('names every broadcast of the one channel that it follows while it is on the page', async () => {
  vi.spyOn(ClusterSocket, 'subscribe').mockResolvedValue()
  vi.spyOn(ClusterSocket, 'unsubscribe').mockResolvedValue()
  const heard: unknown[] = []
  const hear = (name: string) => (broadcast?: object) => heard.push([name, broadcast])
  const channel = ref('one')
  const app = createApp(() =>
    h(ListenBroadcast, {
      modelValue: channel.value,
      onSubscriberListUpdate: hear('subscriber-list-update'),
      onDragginglinereset: hear('dragginglinereset'),
      onReadAgain: hear('read-again'),
    }),
  )
  app.mount(document.createElement('div'))

  const broadcasts = [
    { channel_id: 'one', event: 'subscriber_list_update' },
    { channel_id: 'two', event: 'dragginglinereset' },
    { channel_id: 'one' },
  ]
  const tell = () => broadcasts.forEach((broadcast) => eventhub.emit('broadcast', broadcast))
  tell()
  channel.value = 'two'
  await nextTick()
  tell()
  eventhub.emit('connection:state', 'closed')
  eventhub.emit('connection:state', 'open')
  await vi.waitFor(() => expect(heard.at(-1)).toEqual(['read-again', undefined]))
  app.unmount()
  tell()
  expect(heard).toEqual([
    ['subscriber-list-update', broadcasts[0]],
    ['dragginglinereset', broadcasts[1]],
    ['read-again', undefined],
  ])
})
