import { createEventhub } from '#core/events/eventhub'
import type { Notice } from '#core/notices/notify'
import { expect, test, vi } from 'vitest'
import { computed, shallowReactive } from 'vue'
import type { Panel } from '../../ground/foundation'
import { createState } from '../../ground/state'
import { readEvent } from './replay-event'
import { detailUser, durationText, requestSections, rowTime } from './texts'
import { createTraffic } from './traffic'

const row = (id: string, more: object = {}) => ({
  id,
  ts: 1_700_000_000,
  origin: 'http',
  method: 'GET',
  path: '/a',
  ...more,
})
const eventOf = (more: object = {}) => readEvent(row('1', more))!

function openPanel(answer: (path: string, query: { hours?: number }) => unknown, { production = false } = {}) {
  const { state } = createState(false, production)
  state.blueprint = { _meta: { guid: 'bp' } } as never
  const request = vi.fn(async (_: string, path: string, { query = {} }: { query?: object } = {}) => answer(path, query))
  const replayEvent = vi.fn(async (): Promise<string | null> => null)
  const hub = createEventhub()
  const toasts: string[] = []
  const notify = ({ title, text }: Notice) => void toasts.push(`${title}: ${text}`)
  const room = createTraffic({
    hub,
    notify,
    state,
    replayEvent,
    isReadOnly: computed(() => production),
    panels: shallowReactive<Panel[]>([]),
    cluster: { request: request as never, websocket_id: 'me' },
  })
  hub.emit('bp:traffic:toggle')
  return { ...room, request, replayEvent, toasts }
}
const settle = () => new Promise((resolve) => setTimeout(resolve))

test.each([
  [undefined, ''],
  [999, '999ms'],
  [999.6, '1000ms'],
  [1000, '1.00s'],
  [1500, '1.50s'],
])('a duration of %s reads "%s"', (ms, text) => expect(durationText(ms)).toBe(text))

test('times come in seconds or in milliseconds, users in the row or beside it', () => {
  expect(rowTime(eventOf())).toBe(rowTime(eventOf({ ts: 1_700_000_000_000 })))
  expect(detailUser(eventOf({ username: 'ada', user: { username: 'eve', guid: 'u1' } }))).toBe('eve (u1)')
  expect(detailUser(eventOf())).toBe('anonymous')
})

test('a request shows only the parts that it has', () => {
  const headers = [
    { key: 'authorization', value: '**hidden**' },
    { key: 'x', value: { a: 1 } },
  ]
  expect(requestSections({ headers, params: {}, query: null, body: '{"a":1}' })).toEqual({
    headers: [
      { name: 'authorization', value: '**hidden**', isHidden: true },
      { name: 'x', value: '{"a":1}', isHidden: false },
    ],
    payloads: [{ title: 'Body', text: '{\n  "a": 1\n}', maxHeight: '320px' }],
  })
  expect(requestSections({ body: 'a=1' }).payloads[0]!.text).toBe('a=1')
})

test.each([
  ['ROUTE_NOT_FOUND', true],
  ['INTERNAL_ERROR', false],
  ['No answer', false],
])('a list that fails with %s says so', async (reason, isUnsupported) => {
  let fails = true
  const { traffic, load } = openPanel((path) => {
    if (fails && path.includes('replay-events')) throw new Error(reason)
    return { events: [row('1')] }
  })
  await settle()
  expect(traffic).toMatchObject({ failure: { isUnsupported, reason }, events: [], loading: false })
  fails = false
  load()
  await settle()
  expect(traffic).toMatchObject({ failure: null, events: [{ id: '1' }] })
})

test('the answer for another period comes too late', async () => {
  const waiting: Record<number, (answer: unknown) => void> = {}
  const { traffic, choosePeriod, request } = openPanel(
    (path, { hours }) => path.includes('replay-events') && new Promise((resolve) => (waiting[hours!] = resolve)),
  )
  choosePeriod(3)
  expect(request).toHaveBeenCalledTimes(2)
  choosePeriod(24)
  waiting[24]!({ events: [row('day')] })
  await settle()
  waiting[3]!({ events: [row('hours')] })
  await settle()
  expect(traffic.events.map(({ id }) => id)).toEqual(['day'])
})

test('what comes in live stands first, or in its old place', async () => {
  const { traffic, take } = openPanel(() => ({ events: Array.from({ length: 200 }, (_, i) => row(`${i}`)) }))
  await settle()
  take({ data: row('new') })
  take({ message: row('1', { error: 'late' }) })
  take({ data: { path: '/nobody' } })
  expect(traffic.events).toHaveLength(200)
  expect([traffic.events[0]!.id, traffic.events[2]!.error, traffic.events.at(-1)!.id]).toEqual(['new', 'late', '198'])
})

test('one replay runs at a time, and tells what it did or why it failed', async () => {
  const { traffic, replay, replayEvent, toasts } = openPanel(() => ({}))
  replayEvent.mockResolvedValueOnce('Stored: 1 document.')
  const first = replay(eventOf({ path: '/<img src=x>' }))
  void replay(eventOf())
  await first
  expect(replayEvent).toHaveBeenCalledTimes(1)
  expect(traffic).toMatchObject({ replaying: '', note: { id: '1', text: 'Stored: 1 document.' } })

  replayEvent.mockRejectedValueOnce(new Error('<b>'))
  await replay(eventOf())
  expect(traffic.note.id).toBe('')
  expect(toasts).toEqual(['Replayed: GET /<img src=x>', 'Replay failed: <b>'])
})

test('nothing is replayed where production is looked at', async () => {
  const { replay, replayEvent } = openPanel(() => ({}), { production: true })
  await replay(eventOf())
  expect(replayEvent).not.toHaveBeenCalled()
})
