import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { createChannels } from './channels'
import { createEventhub } from '../events/eventhub'

/** A cluster that confirms subscriptions when the test calls `take`. */
function setUp() {
  const hub = createEventhub()
  const frames: string[] = []
  let taken = Promise.resolve()
  const socket = {
    subscribe: async (channel: string) => {
      await taken
      frames.push(`+${channel}`)
    },
    unsubscribe: async (channel: string) => void frames.push(`-${channel}`),
  }
  const channels = createChannels({ socket, hub })
  const say = (channel_id: string | undefined, event: string) => hub.emit('broadcast', { channel_id, event })
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  const hold = () => {
    let take = () => {}
    taken = new Promise((resolve) => (take = resolve))
    return take
  }
  return { ...channels, hub, frames, say, settle, hold }
}

test('the first of two followers who leaves does not deafen the other', async () => {
  const { followChannel, frames, say, settle } = setUp()
  const [first, second] = [vi.fn(), vi.fn()]
  const leaveFirst = followChannel('one', { hear: first })
  const leaveSecond = followChannel('one', { hear: second })
  await settle()
  leaveFirst()
  leaveFirst()
  await settle()
  expect(frames).toEqual(['+one'])
  say('one', 'a')
  say('another', 'b')
  say(undefined, 'c')
  expect([first.mock.calls.length, second.mock.calls.map(([{ event }]) => event)]).toEqual([0, ['a', 'c']])
  leaveSecond()
  await settle()
  expect(frames).toEqual(['+one', '-one'])
})

test('once a lost connection is back and heard again, each follower is told to read again', async () => {
  const { followChannel, untilHeard, hub, frames, settle, hold } = setUp()
  const [stays, leaves] = [vi.fn(), vi.fn()]
  followChannel('one', { readAgain: stays })
  const leave = followChannel('two', { readAgain: leaves })
  hub.emit('connection:state', 'open')
  await settle()
  expect(stays).not.toHaveBeenCalled()

  frames.length = 0
  const take = hold()
  hub.emit('connection:state', 'closed')
  hub.emit('connection:state', 'open')
  const heard = vi.fn()
  void untilHeard('one').then(heard)
  leave()
  await settle()
  // Records that are read before the cluster confirms the subscription miss the changes in between.
  expect([stays.mock.calls.length, heard.mock.calls.length]).toEqual([0, 0])
  take()
  await settle()
  expect([stays.mock.calls.length, heard.mock.calls.length, leaves.mock.calls.length]).toEqual([1, 1, 0])
  expect(frames).toEqual(['+one', '+two', '-two'])
})

test('who leaves before there is a connection leaves nothing behind', async () => {
  const { followChannel, frames, settle, hold } = setUp()
  const take = hold()
  followChannel('one', {})()
  await settle()
  expect(frames).toEqual([])
  take()
  await settle()
  expect(frames).toEqual(['+one', '-one'])
})

test('a component follows the channel that a ref names, until it is gone', async () => {
  const { followChannel, frames, settle } = setUp()
  const channel = ref<string>()
  const component = effectScope()
  component.run(() => followChannel(channel, {}))
  for (const name of ['one', 'two', undefined, 'three']) {
    channel.value = name
    await settle()
  }
  component.stop()
  await settle()
  expect(frames.toSorted()).toEqual(['+one', '+three', '+two', '-one', '-three', '-two'])
})
