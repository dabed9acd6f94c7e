import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket as Client, WebSocketServer } from 'ws'
import { openTransport } from './socket-transport'

const SLOW = { timeout: 30_000 }
const stops: (() => void)[] = []
beforeEach(() => void vi.stubGlobal('window', new EventTarget()))
afterEach(() => {
  for (const stop of stops.splice(0)) stop()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('a real server: frames both ways, unreadable ones ignored, a new connection after a drop', SLOW, async () => {
  vi.stubGlobal('WebSocket', Client)
  const server = new WebSocketServer({ host: '127.0.6.1', port: 0 })
  stops.push(() => server.close())
  await once(server, 'listening')
  const received: string[] = []
  const big = 'x'.repeat(10_000_000)
  server.on('connection', (client) => {
    client.on('message', (data) => received.push(String(data)))
    for (const frame of ['{"broken', 'null', '7', Buffer.from([1, 2, 3]), JSON.stringify({ big })]) client.send(frame)
  })

  const seen: string[] = []
  const { address, port } = server.address() as AddressInfo
  const transport = openTransport(`ws://${address}:${port}/ws`, {
    open: () => seen.push('open'),
    data: (frame) => seen.push(frame.big === big ? 'big' : 'other'),
    close: () => seen.push('close'),
    reconnectScheduled: (wait) => seen.push(`in ${wait}`),
    quiet: () => seen.push('quiet'),
  })
  stops.push(transport.destroy)
  expect(transport.write({ early: true })).toBe(false)
  await vi.waitFor(() => expect(seen).toEqual(['open', 'big']), 10_000)
  expect(transport.write({ n: 1 })).toBe(true)
  await vi.waitFor(() => expect(received).toEqual(['{"n":1}']))

  for (const client of server.clients) client.terminate()
  await vi.waitFor(() => expect(seen.slice(2)).toEqual(['in 500', 'close', 'open', 'big']), 10_000)
  transport.destroy()
  expect(transport.write({ n: 2 })).toBe(false)
  await vi.waitFor(() => expect(server.clients.size).toBe(0))
  expect(seen).toHaveLength(6)
})

test('pauses grow from half a second to half a minute, also when attempts hang, until destroyed', async () => {
  vi.useFakeTimers()
  const attempts: number[] = []
  class Unreachable extends EventTarget {
    OPEN = 1
    readyState = 0
    constructor() {
      super()
      attempts.push(Date.now())
    }
    close() {
      this.dispatchEvent(new Event('close'))
    }
  }
  vi.stubGlobal('WebSocket', Unreachable)
  const pauses: number[] = []
  const noop = () => {}
  const reconnectScheduled = (wait: number) => pauses.push(wait)
  const events = { open: noop, data: noop, close: noop, quiet: noop, reconnectScheduled }
  const transport = openTransport('ws://x', events)
  await vi.advanceTimersByTimeAsync(400_000)
  expect(pauses.slice(0, 8)).toEqual([500, 1000, 2000, 4000, 8000, 16_000, 30_000, 30_000])

  window.dispatchEvent(new Event('online'))
  expect(attempts.at(-1)).toBe(Date.now())
  const isNew = () => {
    const { length } = attempts
    transport.endPause()
    return attempts.length > length
  }
  expect(isNew()).toBe(false)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(isNew()).toBe(true)
  await vi.advanceTimersByTimeAsync(100_000)
  const made = attempts.length
  transport.destroy()
  window.dispatchEvent(new Event('online'))
  await vi.advanceTimersByTimeAsync(100_000)
  expect(attempts).toHaveLength(made)
})

class Silent extends EventTarget {
  static last: Silent
  OPEN = 1
  readyState = 1
  constructor() {
    super()
    Silent.last = this
    queueMicrotask(() => this.dispatchEvent(new Event('open')))
  }
  answer() {
    this.dispatchEvent(new MessageEvent('message', { data: '{}' }))
  }
  /** The "close" event comes late, as the other end doesn't answer. */
  close() {
    this.readyState = 2
    setTimeout(() => this.dispatchEvent(new Event('close')), 10_000)
  }
}

test('a connection that leads nowhere is given up for a new one, soon after the computer slept', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('WebSocket', Silent)
  const seen: string[] = []
  let answers = true
  const transport = openTransport('ws://x', {
    open: () => seen.push('open'),
    data: () => {},
    close: () => seen.push('close'),
    reconnectScheduled: () => {},
    quiet: () => answers && Silent.last.answer(),
  })
  const sleep = (ms: number) => vi.setSystemTime(Date.now() + ms)

  await vi.advanceTimersByTimeAsync(600_000)
  sleep(3_600_000)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(seen).toEqual(['open'])

  answers = false
  sleep(3_600_000)
  await vi.advanceTimersByTimeAsync(31_000)
  expect(seen).toEqual(['open', 'close', 'open'])
  // Silence that no sleep explains may be a large answer on its way, so it is borne for longer.
  await vi.advanceTimersByTimeAsync(100_000)
  expect(seen).toHaveLength(3)
  await vi.advanceTimersByTimeAsync(40_000)
  expect(seen).toEqual(['open', 'close', 'open', 'close', 'open'])
  transport.destroy()
})
