import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startRuntime } from '../testing'

/** A proxy between this computer and all others, as in many companies: without it no name is found. */
const proxy = createServer(async (request, response) => {
  const { method, url, headers } = request
  let body = ''
  for await (const part of request) body += part
  if (url!.endsWith('/silent')) return reached(request.socket.once('close', () => left('silent')))
  if (method === 'POST' && url!.endsWith('/done')) return void request.socket.destroy(done(body))
  if (url!.endsWith('/torn')) return void response.write('half', () => response.destroy())
  if (url!.endsWith('/endless')) {
    request.socket.once('close', () => left('endless'))
    const more = () => response.write('x'.repeat(2 ** 16), () => response.writable && more())
    return more()
  }
  response.writeHead(201).end(JSON.stringify([method, url, headers['x-authtoken'], headers.cookie, body]))
})
const reached = vi.fn<(socket: unknown) => void>()
const left = vi.fn()
const done = vi.fn()
let studio: Awaited<ReturnType<typeof startRuntime>>

beforeAll(async () => {
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
  for (const [name, value] of Object.entries({ http_proxy: address, no_proxy: '' })) vi.stubEnv(name, value)
  studio = await startRuntime()
})
afterAll(async () => {
  vi.unstubAllEnvs()
  await studio?.stop()
  proxy.closeAllConnections()
  proxy.close()
})

test('the host process reaches a cluster by the proxy that the windows use', async () => {
  const { fetch } = studio.runtime.net
  const address = 'http://acme.test:8000/api/v1/blueprints/search'
  const answer = await fetch(address, { method: 'POST', headers: { 'X-AuthToken': 'T0K' }, body: '{"limit":"ä"}' })
  expect([answer.ok, answer.status]).toEqual([true, 201])
  expect(await answer.json()).toEqual(['POST', address, 'T0K', null, '{"limit":"ä"}'])
})

test('who is not reached is told why', async () => {
  const { fetch } = studio.runtime.net
  // No proxy stands before this computer itself.
  const closed = ['http://127.0.0.1:8999/a', 'http://127.0.0.1:8999/b'].map((address) =>
    expect(fetch(address)).rejects.toThrow('net::ERR_CONNECTION_REFUSED'),
  )
  await Promise.all(closed)
  await expect(fetch('https://acme.test/')).rejects.toThrow('net::ERR_NAME_NOT_RESOLVED')
  const torn = await fetch('http://acme.test:8000/torn')
  await expect(torn.text()).rejects.toThrow(new TypeError('the answer broke off'))
})

test('an answer that nobody waits for any more ends in the browser too', async () => {
  const { fetch } = studio.runtime.net
  const late = new Error('no answer in time')
  const leaving = new AbortController()
  const silent = fetch('http://acme.test:8000/silent', { signal: leaving.signal })
  await vi.waitFor(() => expect(reached).toHaveBeenCalled())
  leaving.abort(late)
  await expect(silent).rejects.toBe(late)

  const { body } = await fetch('http://acme.test:8000/endless')
  for await (const piece of body!) if (piece.length) break
  await vi.waitFor(() => expect(left.mock.calls.flat().toSorted()).toEqual(['endless', 'silent']), 10_000)
})

test('a change whose answer is lost is not sent again', async () => {
  const { fetch } = studio.runtime.net
  await (await fetch('http://acme.test:8000/')).text()
  await expect(fetch('http://acme.test:8000/done', { method: 'POST', body: 'pay' })).rejects.toThrow()
  expect(done.mock.calls).toEqual([['pay']])
})
