import { Logger } from '#core/events/logger'
import { beforeEach, expect, it, vi } from 'vitest'
import { createLogStreamApi, type LogStreamOptions, type LogStreamStatus } from './log-stream-api'

const TOKEN = '1-secret'
let now = 0
let token: string | null = TOKEN
const send = vi.fn<typeof fetch>()

/** Stands in for the browser's event stream. The test tells it what happens. */
class Source extends EventTarget {
  readonly CLOSED = 2
  readyState = 0
  constructor(readonly address: string) {
    super()
  }
  close(): void {
    this.readyState = 2
  }
  open(): void {
    this.dispatchEvent(new Event('open'))
  }
  say(event: string, data: string): void {
    this.dispatchEvent(new MessageEvent(event, { data }))
  }
  fail(readyState: 0 | 2): void {
    this.readyState = readyState
    this.dispatchEvent(new Event('error'))
  }
}
let source: Source

const api = createLogStreamApi({
  rest: {
    customHost: 'localhost',
    normalizedURL: (path) => `http://localhost:8000/api/v1/${path}`,
    ready: async () => {},
  },
  auth: { tokenFor: () => token },
  entity: () => 1,
  send,
  openSource: (address) => (source = new Source(address)) as never,
  now: () => now,
})

beforeEach(() => {
  now = 0
  token = TOKEN
  send.mockReset()
})
const settle = () => new Promise((resolve) => setTimeout(resolve))
const answer = (status: number, body?: object) => new Response(body && JSON.stringify(body), { status })

function follow(options: LogStreamOptions = {}) {
  const told: LogStreamStatus[] = []
  const lines: unknown[] = []
  const stream = new api.LogStream({ ...options, onStatus: (s) => told.push(s), onLog: (line) => lines.push(line) })
  stream.start()
  return { stream, told, lines }
}

it('asks for what was chosen, and leaves out what was not', () => {
  const query = (options: LogStreamOptions) => new api.LogStream(options).streamURL().split('/stream')[1]
  expect(query({ node: 'self' })).toBe(`?level=debug&access_token=${TOKEN}`)
  expect(query({ level: 'warn', scope: 'HTTP,BP Run', node: '*' })).toBe(
    `?level=warn&scope=HTTP%2CBP+Run&node=*&access_token=${TOKEN}`,
  )
  token = null
  expect(query({ level: '' })).toBe('')
})

it('tells how the connection is, and how long the gap was', () => {
  const { told, lines } = follow()
  source.open()
  source.fail(0)
  source.open()
  source.say('log', '{"message":"one"}')
  now = 12_400
  source.fail(0)
  source.open()
  source.fail(2)
  const [connected, reconnecting] = [{ status: 'connected' }, { status: 'reconnecting' }]
  const gap = { status: 'connected', gapSeconds: 12 }
  const all = [{ status: 'connecting' }, connected, reconnecting, connected, reconnecting, gap]
  expect(told).toEqual([...all, { status: 'disconnected' }])
  expect(lines).toEqual([{ message: 'one' }])
  expect(send).not.toHaveBeenCalled()
})

it('a broken line is left out; neither it nor the address with the token is logged', () => {
  const { lines } = follow()
  for (const broken of ['{"message":', 'null', '"text"']) source.say('log', broken)
  source.say('log', '{"message":"two"}')
  expect(lines).toEqual([{ message: 'two' }])
  const logged = Logger.stringified().join('\n')
  expect(logged).toContain('Could not parse log frame')
  expect(logged).not.toContain(TOKEN)
})

it.each([
  [401, { status: 'forbidden', reason: 'Not authenticated.' }],
  [403, { status: 'forbidden', reason: 'You must be a cluster owner (is_root_user).' }],
  [429, { status: 'too_many' }],
  [500, { status: 'unsupported' }],
  [503, { status: 'cluster_unavailable' }],
  [200, { status: 'disconnected' }],
  [0, { status: 'disconnected' }],
])('a stream that never opened is asked why: %i', async (status, expected) => {
  const cancel = vi.fn()
  if (status) send.mockResolvedValue(new Response(new ReadableStream({ cancel }), { status }))
  else send.mockRejectedValue(new TypeError('Failed to fetch'))
  const { told } = follow()
  source.fail(2)
  await settle()
  expect(told.at(-1)).toEqual(expected)
  expect(cancel).toHaveBeenCalledTimes(status ? 1 : 0)
})

it('after it was stopped nothing is open and nothing is told', async () => {
  const { stream, told, lines } = follow()
  send.mockImplementation(async (_, options) => {
    stream.stop()
    expect(options?.signal?.aborted).toBe(true)
    return answer(403)
  })
  source.fail(2)
  source.open()
  source.say('log', '{}')
  source.fail(0)
  await settle()
  expect([told, lines, source.readyState]).toEqual([[{ status: 'connecting' }], [], 0])
})

it('a refused call says why in plain words', async () => {
  const cases: [number, object | undefined, string][] = [
    [500, { error: 'MISSING_SCOPE' }, 'A scope is required.'],
    [403, { error: 'INSUFFICIENT_PERMISSIONS' }, 'You must be a cluster owner (is_root_user) to view logs.'],
    [400, { error: 'ODD_CODE' }, 'ODD_CODE'],
    [502, undefined, 'Request failed (502)'],
  ]
  for (const [status, body, message] of cases) {
    send.mockResolvedValueOnce(answer(status, body))
    await expect(api.disableScope('http:/healthz')).rejects.toThrow(message)
  }
  expect(send.mock.lastCall?.[0]).toBe('http://localhost:8000/api/v1/_system/logs/scopes/http%3A%2Fhealthz')
})
