import { afterEach, expect, test, vi } from 'vitest'
import { createClusterProbe } from './cluster-probe'
import { recordingLog } from '../lib/test-tools'

afterEach(() => void vi.useRealTimers())

const answering = (body: BodyInit | null, status: number) => vi.fn(async () => new Response(body, { status }))

test('whatever a cluster answers, it answered', async () => {
  const cases = [
    [answering('{"version":"4.1"}', 200), { ok: true, status: 200, info: { version: '4.1' } }],
    [answering('<html>', 404), { ok: false, status: 404, info: null }],
    [answering('fine', 200), { ok: true, status: 200, info: null }],
  ] as const
  for (const [fetch, expected] of cases) {
    expect(await createClusterProbe({ fetch })('localhost')).toEqual(expected)
    const plain = expect.objectContaining({ credentials: 'omit' })
    expect(fetch).toHaveBeenCalledWith('http://localhost:8000/api/v1/info', plain)
  }
})

test('asks nobody for a text that is no bare host name', async () => {
  const fetch = answering('{}', 200)
  for (const host of ['', '../a', 'a.example:9000', 'https://a.example', 'user@a', 'a_b', '::1', null as never]) {
    expect(await createClusterProbe({ fetch })(host)).toEqual({ ok: false, reason: 'invalid-host' })
  }
  expect(fetch).not.toHaveBeenCalled()
})

/** Answers `start` and then nothing more, until the request is aborted. */
const stalling = (start?: (signal: AbortSignal) => Response) =>
  vi.fn((_: unknown, init?: RequestInit) => {
    const signal = init!.signal!
    if (start) return Promise.resolve(start(signal))
    return new Promise<Response>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason as Error)))
  })

test('the deadline ends a silent cluster, but a status that came still counts', async () => {
  vi.useFakeTimers()
  const log = recordingLog()
  const silent = createClusterProbe({ fetch: stalling(), log })('a.example')
  const halfway = stalling((signal) => {
    const body = new ReadableStream({
      start: (stream) => signal.addEventListener('abort', () => stream.error(signal.reason)),
    })
    return new Response(body, { status: 503 })
  })
  const cut = createClusterProbe({ fetch: halfway, log })('b.example')
  await vi.advanceTimersByTimeAsync(12_000)
  expect(await silent).toEqual({ ok: false, reason: 'unreachable' })
  expect(await cut).toEqual({ ok: false, status: 503, info: null })
  expect(log.lines).toEqual(['info: probe failed for a.example - no answer in time'])
  expect(vi.getTimerCount()).toBe(0)
})

test('an answer without end is left where it is', async () => {
  let sent = 0
  const part = new Uint8Array(2 ** 16).fill(32)
  const endless = new ReadableStream({ pull: (stream) => (sent++ < 1000 ? stream.enqueue(part) : stream.close()) })
  const probe = createClusterProbe({ fetch: async () => new Response(endless) })
  expect(await probe('a.example')).toEqual({ ok: true, status: 200, info: null })
  expect(sent).toBeLessThan(50)
})
