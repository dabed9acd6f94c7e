import { expect, test, vi } from 'vitest'
import { createClusterRest, isNoAnswer } from './cluster-rest'

function setup(status = 200, body = '{}') {
  const send = vi.fn(async (_address: string, _request: RequestInit) => new Response(body, { status }))
  const rest = createClusterRest(send as unknown as typeof fetch)
  rest.customHost = 'localhost'
  rest.useTokens((host) => `token of ${host}`)
  return { rest, send }
}

test.each([
  ['localhost', 'http://localhost:8000/api/v1/info'],
  ['127.0.0.1', 'http://127.0.0.1:8000/api/v1/info'],
  ['ws.example', 'https://ws.example/api/v1/info'],
  ['', 'https:///api/v1/info'],
])('the API of %j is at %s', (host, address) => {
  const { rest } = setup()
  rest.customHost = host
  expect(rest.normalizedURL('info')).toBe(address)
})

test('only two headers go out, to nobody else, a body with everything but a GET, and no answer is kept on disk', async () => {
  const { rest, send } = setup()
  await rest.request('get', 'x', { body: { ignored: true } })
  await rest.request('delete', 'x')
  await rest.postNoAuth('v1', 'x', { a: 1 })
  const json = { 'Content-Type': 'application/json' }
  const known = { ...json, 'x-authtoken': 'token of localhost' }
  const how = { cache: 'no-store', redirect: 'error' }
  expect(send.mock.calls.map(([, request]) => request)).toEqual([
    { method: 'GET', headers: known, body: null, ...how },
    { method: 'DELETE', headers: known, body: '{}', ...how },
    { method: 'POST', headers: json, body: '{"a":1}', ...how },
  ])
})

test.each([
  [200, '{"error":{"message":"No such index"}}', 'No such index'],
  [201, '{"a":1}', '{"a":1}'],
  [401, '{"error":"TOKEN_EXPIRED"}', 'TOKEN_EXPIRED'],
  [500, '<html>', /JSON/],
  [200, '', /JSON/],
])('status %d with %s fails', async (status, body, message) => {
  await expect(setup(status, body).rest.request('GET', 'x')).rejects.toThrow(message)
})

test('an answer without end is left', async () => {
  const left = vi.fn<() => void>()
  const pull = (body: ReadableStreamDefaultController) => body.enqueue(new Uint8Array(2 ** 20).fill(32))
  const rest = createClusterRest(async () => new Response(new ReadableStream({ pull, cancel: left })))
  await expect(rest.request('GET', 'x')).rejects.toThrow('too long')
  expect(left).toHaveBeenCalled()
})

test('a host that cannot be reached has refused nothing', async () => {
  const rest = createClusterRest(() => Promise.reject(new TypeError('Failed to fetch')))
  expect(isNoAnswer(await rest.request('GET', 'x').catch((error: unknown) => error))).toBe(true)
})

test.each([
  { status: 502, body: '<html>Bad Gateway', is: true },
  { status: 503, body: '{"error":"DRAFT_LOCKED"}', is: false },
  { status: 200, body: '<html>Welcome', is: false },
])('$status with $body means no answer of the cluster: $is', async ({ status, body, is }) => {
  const { rest } = setup(status, body)
  expect(isNoAnswer(await rest.request('GET', 'x').catch((error: unknown) => error))).toBe(is)
})

test('requests wait until the desktop knows the new address, however that ends', async () => {
  const { rest, send } = setup()
  let fail = () => {}
  rest.holdRequests(new Promise((_, reject) => (fail = () => reject(new Error('no answer')))))
  const reply = rest.request('GET', 'x')
  await new Promise((resolve) => setTimeout(resolve))
  expect(send).not.toHaveBeenCalled()
  fail()
  expect(await reply).toEqual({})
})
