// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { ClusterRest } from './cluster-rest'
import { ClusterSocket } from './cluster-socket'
import { DevtoolsListener } from './devtools-listener'
import { eventhub } from '../events/eventhub'
import { goTo } from '../window/navigation'
import { Utils } from '../utils'

vi.mock(import('../window/navigation'), { spy: true })

const frames: string[] = []
beforeEach(() => {
  frames.length = 0
  const written = (method: string) => async (channel: string) => void frames.push(`${method} ${channel}`)
  vi.spyOn(ClusterSocket, 'subscribe').mockImplementation(written('subscribe'))
  vi.spyOn(ClusterSocket, 'unsubscribe').mockImplementation(written('unsubscribe'))
})

test('each navigation leaves the window on the one debug channel that its address names', async () => {
  ClusterRest.customHost = 'a'
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  for (const debug of ['one', 'one', 'two', 'two']) Utils.toggleDevtoolsListener({ debug })
  await settle()
  expect(frames.toSorted()).toEqual([
    'subscribe custom-broadcast-one',
    'subscribe custom-broadcast-two',
    'unsubscribe custom-broadcast-one',
  ])
  Utils.toggleDevtoolsListener({})
  Utils.toggleDevtoolsListener({})
  await settle()
  expect(frames.slice(3)).toEqual(['unsubscribe custom-broadcast-two'])
})

test('a debug message brings the window to its block', () => {
  DevtoolsListener.addWebsocketListener('one')
  const focused: string[] = []
  eventhub.on('blueprint:focus-action', (guid) => focused.push(guid))
  const send = (message: unknown, channel = 'custom-broadcast-one') =>
    eventhub.emit('broadcast', { channel_id: channel, message })

  history.replaceState(null, '', '/a/blueprints/view/flow?debug=one')
  send({ blueprint: 'flow', action: 'block' })
  send({ blueprint: 'flow', action: 'other' }, 'custom-broadcast-two')
  send({ blueprint: 'flow' })
  expect(focused).toEqual(['block'])
  expect(goTo).not.toHaveBeenCalled()

  send({ blueprint: '../x?y', action: 'b&c' })
  expect(vi.mocked(goTo).mock.calls).toEqual([['/a/blueprints/view/..%2Fx%3Fy?debug=one&action_guid=b%26c']])
})
