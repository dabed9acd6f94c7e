import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NoAnswerError } from './cluster-rest'
import { createClusterSocket, isNoAnswer } from './cluster-socket'
import { createEventhub } from '../events/eventhub'
import type { SocketTransport, TransportEvents } from './socket-transport'

interface Connection extends SocketTransport {
  address: string
  events: TransportEvents
  frames: Record<string, unknown>[]
  destroyed: boolean
  pauseEnded: boolean
}

function setup() {
  const connections: Connection[] = []
  const heard: unknown[][] = []
  const hub = createEventhub()
  for (const event of ['connection:state', 'connection:socket:changed', 'broadcast'] as const)
    hub.on(event, (...args: unknown[]) => heard.push([event, ...args]))

  const rest = { customHost: 'a.example', held: Promise.resolve() as Promise<unknown>, ready: () => rest.held }
  const auth = {
    access_token: '1-a' as string | null,
    authenticated: true,
    tokenFor: (_host: string): string | null => auth.access_token,
    noteName() {},
    isDeadTokenError: (code: unknown) => code === 'TOKEN_EXPIRED',
    logout: vi.fn(async () => {
      auth.access_token = null
    }),
  }
  const page = { isAtStart: vi.fn(() => false), goToStart: vi.fn(async () => true), loadStart: vi.fn() }
  const socket = createClusterSocket({
    rest,
    auth,
    hub,
    page,
    open(address, events) {
      let isOpen = false
      const connection: Connection = {
        address,
        frames: [],
        destroyed: false,
        pauseEnded: false,
        events: {
          ...events,
          open: () => ((isOpen = true), events.open()),
          close: () => ((isOpen = false), events.close()),
        },
        write: (frame) => isOpen && connection.frames.push(frame as Record<string, unknown>) > 0,
        endPause: () => void (connection.pauseEnded = true),
        destroy: () => void (connection.destroyed = !(isOpen = false)),
      }
      connections.push(connection)
      return connection
    },
  })
  return { socket, hub, rest, auth, page, connections, heard, last: () => connections.at(-1)! }
}

/** Runs everything that is due, without letting time pass. */
const settle = () => vi.advanceTimersByTimeAsync(0)
const failure = (result: Promise<unknown>) =>
  result.then(
    () => 'no failure',
    (error: unknown) => error,
  )

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

async function connected() {
  const all = setup()
  void all.socket.createConnection()
  await settle()
  all.last().events.open()
  await settle()
  return all
}

test('a cluster that keeps silent counts as out of reach until it answers', async () => {
  const { socket, heard, last } = setup()
  void socket.createConnection()
  await settle()
  socket.giveUpWaiting()
  last().events.open()
  socket.giveUpWaiting()
  expect(heard).toEqual([
    ['connection:state', 'closed'],
    ['connection:state', 'open'],
  ])
})

test('a request goes out as one frame when the connection opens, and its reply comes back', async () => {
  const { socket, last } = setup()
  const first = socket.request('GET', 'users/me')
  const second = socket.request(undefined, 'blueprints', { query: { size: 1 } })
  await settle()
  expect(last()).toMatchObject({ address: 'wss://a.example/ws', frames: [] })
  last().events.open()
  await settle()
  expect(last().frames).toEqual([
    { uri: '/api/v1/users/me', query: {}, body: {}, method: 'GET', requestid: '0_1', access_token: '1-a', entity: 0 },
    expect.objectContaining({ query: { size: 1 }, method: 'get', requestid: '1_2' }),
  ])
  last().events.data({ requestid: '1_2', code: 201, result: 'second' })
  last().events.data({ requestid: '0_1', code: 200, result: 'first' })
  expect(await Promise.all([first, second])).toEqual(['first', 'second'])
})

test.each([204, '200', 404])('code %j is a refusal that carries the fields of the answer', async (code) => {
  const { socket, last } = await connected()
  const result = failure(socket.request('GET', 'x'))
  await settle()
  last().events.data({ requestid: '0_1', code, result: { error: 'INVALID_BODY', fields: ['title'], message: 'no' } })
  const error = await result
  expect(error).toMatchObject({ message: 'INVALID_BODY', fields: ['title'] })
  expect(isNoAnswer(error)).toBe(false)
})

test('a lost connection ends its requests; one made while offline goes out on the next connection', async () => {
  const { socket, last, connections } = await connected()
  const lost = failure(socket.request('GET', 'x'))
  await settle()
  last().events.close()
  expect(isNoAnswer(await lost)).toBe(true)

  const late = socket.request('GET', 'y')
  await settle()
  expect(last().frames).toHaveLength(1)
  socket.closeConnection()
  void socket.createConnection()
  await settle()
  expect(connections).toHaveLength(2)
  last().events.open()
  await settle()
  last().events.data({ requestid: last().frames[0]!.requestid, code: 200, result: 'y' })
  expect(await late).toBe('y')
})

test('no request waits for ever, neither for a connection nor for a reply', async () => {
  const { socket, last } = setup()
  const offline = failure(socket.request('POST', 'x'))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(isNoAnswer(await offline)).toBe(true)
  last().events.open()
  await settle()
  expect(last().frames).toEqual([])

  const unanswered = failure(socket.request('GET', 'x'))
  await vi.advanceTimersByTimeAsync(600_000)
  expect(isNoAnswer(await unanswered)).toBe(true)
})

test('after a change of cluster nothing of the old one is sent to, or heard from, the new one', async () => {
  const { socket, rest, last, connections } = await connected()
  const sent = failure(socket.request('GET', 'sent'))
  await settle()
  let release = () => {}
  rest.held = new Promise<void>((resolve) => (release = resolve))
  const waiting = failure(socket.request('PUT', 'waiting'))
  rest.customHost = 'localhost'
  const next = socket.request('GET', 'next')
  await settle()
  expect(connections).toHaveLength(1)

  release()
  await settle()
  expect(connections.map(({ address, destroyed }) => [address, destroyed])).toEqual([
    ['wss://a.example/ws', true],
    ['ws://localhost:8000/ws', false],
  ])
  expect([await sent, await waiting].every(isNoAnswer)).toBe(true)
  last().events.open()
  await settle()
  expect(last().frames.map(({ uri }) => uri)).toEqual(['/api/v1/next'])
  last().events.data({ requestid: last().frames[0]!.requestid, code: 200, result: 1 })
  expect(await next).toBe(1)
})

test("while the token is another cluster's, the connection stays where it is", async () => {
  const { socket, rest, auth, connections } = await connected()
  rest.customHost = 'typed.example'
  auth.tokenFor = (host) => {
    if (host === 'typed.example') throw new NoAnswerError()
    return '1-a'
  }
  expect(isNoAnswer(await failure(socket.request('GET', 'x')))).toBe(true)
  expect(connections).toHaveLength(1)
  expect(connections[0]!.destroyed).toBe(false)
})

test.each([
  { error: 'TOKEN_EXPIRED', atStart: false, ends: 'goToStart' },
  { error: 'TOKEN_EXPIRED', atStart: true, ends: 'loadStart' },
  { error: 'SCOPE_ACCESS_FORBIDDEN', atStart: false, ends: 'loadStart' },
  { error: 'SCOPE_ACCESS_FORBIDDEN', atStart: false, ends: null, stays: true },
  { error: 'INSUFFICIENT_PERMISSIONS', atStart: true, ends: null },
  { error: 'TOKEN_EXPIRED', atStart: true, ends: null, newToken: '1-b' },
  { error: 'TOKEN_EXPIRED', atStart: false, ends: null, isSigningIn: true },
])(
  '$error (at the start: $atStart, new token: $newToken, stays: $stays, signing in: $isSigningIn) -> $ends',
  async (session) => {
    const { error, atStart, ends, newToken, stays = false, isSigningIn = false } = session
    const { socket, auth, page, last } = await connected()
    auth.authenticated = !isSigningIn
    page.isAtStart.mockReturnValue(atStart)
    page.goToStart.mockResolvedValue(!stays)
    const refused = [socket.request('GET', 'x'), socket.request('GET', 'y')].map(failure)
    await settle()
    if (newToken) auth.access_token = newToken
    for (const { requestid } of last().frames) last().events.data({ requestid, code: 401, result: { error } })
    await Promise.all(refused)
    await settle()
    expect(auth.logout.mock.calls).toEqual(ends === 'loadStart' ? [[]] : [])
    expect(page.loadStart).toHaveBeenCalledTimes(ends === 'loadStart' ? 1 : 0)
    expect(page.goToStart.mock.calls.length > 0).toBe(!atStart && !isSigningIn)
  },
)

test('a cluster that goes down is tried again after growing pauses, until a connection has lasted', async () => {
  const { last, connections, heard } = await connected()
  const pauseAfterDown = async () => {
    const before = connections.length
    last().events.data({ server: 'down' })
    last().events.data({ server: 'down' })
    const start = Date.now()
    while (connections.length === before) await vi.advanceTimersByTimeAsync(100)
    last().events.open()
    return Date.now() - start
  }
  expect([await pauseAfterDown(), await pauseAfterDown(), await pauseAfterDown()]).toEqual([200, 400, 800])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await pauseAfterDown()).toBe(200)
  expect(heard.slice(0, 3)).toEqual(['open', 'closed', 'open'].map((state) => ['connection:state', state]))
})

test('a sign-in waits for no pause between two attempts to connect', async () => {
  const { last, hub } = await connected()
  last().events.close()
  hub.emit('signing-in')
  expect(last().pauseEnded).toBe(true)
})

test('broadcasts and the id of the connection reach the bus; what fits nothing is ignored', async () => {
  const { socket, last, heard } = await connected()
  heard.length = 0
  last().events.data({ type: '_id', id: 'w1' })
  last().events.data({ requestid: '9_9', code: 200, result: 'nobody asked' })
  last().events.data({ broadcast: { event: 'a' } })
  last().events.data({ broadcast: [{ event: 'b' }, { event: 'c' }] })
  expect(socket.websocket_id).toBe('w1')
  expect(heard).toEqual([
    ['connection:socket:changed', undefined, 'w1'],
    ...['a', 'b', 'c'].map((event) => ['broadcast', { event }]),
  ])
})

test('the first channels of a connection are subscribed after the user is known there', async () => {
  const { socket, last, connections } = setup()
  expect(await socket.unsubscribe('early')).toBe(null)
  expect(connections).toHaveLength(0)

  const subscribed = Promise.all([socket.subscribe('news'), socket.subscribe('more')])
  await settle()
  last().events.open()
  await settle()
  last().events.data({ requestid: '0_1', code: 200, result: {} })
  await subscribed
  await socket.unsubscribe('news')
  expect(last().frames).toEqual([
    expect.objectContaining({ uri: '/api/v1/users/me' }),
    { method: 'subscribe', channel: 'news', access_token: '1-a', entity: 0 },
    expect.objectContaining({ method: 'subscribe', channel: 'more' }),
    { method: 'unsubscribe', channel: 'news', access_token: '1-a', entity: 0 },
  ])
})
