import { createChannels } from '#core/cluster/channels'
import { createEventhub } from '#core/events/eventhub'
import type { Notice } from '#core/notices/notify'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { computed, shallowReactive } from 'vue'
import type { Panel } from '../../ground/foundation'
import type { PresenceSession } from '../../together/presence/sessions'
import { createSharing } from './sharing'
import { sharedValues } from './texts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const session = (websocket_id: string, name: string) => ({ websocket_id, name }) as PresenceSession
const PEOPLE = new Map(['Ada', 'Ben', '<b>Eve</b>'].map((name, at) => [`s${at}`, session(`s${at}`, name)]))

/** Windows on one blueprint. The cluster adds the sender to each message. */
function openWindows() {
  const sent: object[] = []
  const relay = (item: object) => {
    sent.push(item)
    for (const { hub } of windows) hub.emit('broadcast', { channel_id: 'blueprintactions:updates:bp', ...item })
  }
  const windows = [...PEOPLE.keys()].map((websocket_id) => {
    const hub = createEventhub()
    const toasts: string[] = []
    const { followChannel } = createChannels({
      hub,
      socket: { subscribe: async () => {}, unsubscribe: async () => {} },
    })
    const settings = shallowReactive({ simdata: {} as Record<string, string> })
    const options = {
      panels: shallowReactive<Panel[]>([]),
      username: () => 'me',
      notify: ({ text }: Notice) => void toasts.push(text!),
      state: { blueprint: { _meta: { guid: 'bp' } } } as never,
      cluster: {
        websocket_id,
        request: async (...[, , { body }]: [string, string, { body: object }]) => relay({ websocket_id, ...body }),
      } as never,
      presence: { activeSessions: PEOPLE, activeUsersList: computed(() => [...PEOPLE.values()]) },
      running: {
        settings: settings as never,
        updateSimLocal: (key = '', text = '') => void (settings.simdata = { ...settings.simdata, [key]: text }),
      },
    }
    return { ...createSharing(options, followChannel), hub, settings, toasts }
  })
  const [ada, ben, eve] = windows as [(typeof windows)[0], (typeof windows)[0], (typeof windows)[0]]
  return { ada, ben, eve, relay, sent }
}

test("a colleague's test values come over when that colleague allows it", () => {
  const { ada, ben, eve } = openWindows()
  ada.settings.simdata = { own: '1', both: '1' }
  ben.settings.simdata = { both: '', his: '2' }
  expect(ada.others.value.map(({ name }) => name)).toEqual(['Ben', '<b>Eve</b>'])
  ada.requestSimulationData(PEOPLE.get('s1')!)
  expect([ada.incoming.value, ben.incoming.value?.who.name, eve.incoming.value]).toEqual([null, 'Ada', null])
  ben.answer(true)
  expect(ben.incoming.value).toBe(null)
  expect(ada.settings.simdata).toEqual({ own: '1', both: '', his: '2' })
  expect(ada.asked.value).toBe(null)
  expect(ada.toasts).toEqual(['Simulation data received from Ben'])
})

test('a refusal names who refused, as text', () => {
  const { ada, eve } = openWindows()
  ada.requestSimulationData(PEOPLE.get('s2')!)
  eve.answer(false)
  expect(ada.toasts).toEqual(['Request denied by <b>Eve</b>'])
})

test('who sends a message is known from the cluster, not from the message', () => {
  const { ada, ben, relay } = openWindows()
  const message = { request_id: 'r', requester_websocket_id: 's0', requester_name: 'Ada' }
  relay({ event: 'simdata_request', websocket_id: 'stranger', target_websocket_id: 's1', message })
  relay({ event: 'simdata_request', websocket_id: 's2', message })
  relay({ event: 'simdata_request', websocket_id: 's1', target_websocket_id: 's1', message })
  expect(ben.incoming.value).toBe(null)
  relay({ event: 'simdata_request', websocket_id: 's2', target_websocket_id: 's1', message })
  expect(ben.incoming.value?.who.name).toBe('<b>Eve</b>')

  ada.requestSimulationData(PEOPLE.get('s1')!)
  const forged = { request_id: ada.asked.value!.id, approved: true, simdata: { a: 'forged' }, responder_name: 'Ben' }
  relay({ event: 'simdata_response', websocket_id: 's2', target_websocket_id: 's0', message: forged })
  expect([ada.settings.simdata, ada.toasts]).toEqual([{}, []])
})

test('an answer that nobody waits for any more is let go', () => {
  const { ada, ben } = openWindows()
  ben.settings.simdata = { a: '1' }
  ada.requestSimulationData(PEOPLE.get('s1')!)
  vi.advanceTimersByTime(29_000)
  expect(ada.secondsLeft.value).toBe(1)
  vi.advanceTimersByTime(1_000)
  expect(ada.asked.value).toBe(null)
  ben.answer(true)
  expect([ada.settings.simdata, ada.toasts, vi.getTimerCount()]).toEqual([{}, [], 0])
})

test('shared values are listed by their pins, long ones cut', () => {
  expect(sharedValues({ b_pin_out_name: 'x'.repeat(60), b_pin_out_none: '', other: 'x'.repeat(50) })).toMatchObject([
    { pin: 'name', text: `${'x'.repeat(47)}...` },
    { pin: 'other', text: 'x'.repeat(50) },
  ])
})
