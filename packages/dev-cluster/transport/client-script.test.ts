import { createContext, runInContext } from 'node:vm'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import { createCluster } from '../server'
import { ask, play, tokenFor } from '../test-client'

const cluster = createCluster({ address: '127.0.4.6', port: 0, quiet: true })
beforeAll(() => cluster.start())
afterAll(() => cluster.stop())

interface Client {
  on(event: string, listener: (value?: unknown) => void): void
  write(frame: object): void
  destroy(): void
}

it('gives a page a socket that comes back by itself and loses no frame meanwhile', async () => {
  const { body, headers } = await ask(cluster.url, 'GET', '/static-chunks/kelm-cluster-ws.js')
  expect(headers['cache-control']).toBe('no-cache')
  const window: { KelmClusterSocket?: new (address: string, options: object) => Client } = {}
  runInContext(body, createContext({ window, WebSocket, setTimeout, clearTimeout }))

  const client = new window.KelmClusterSocket!(`${cluster.url.replace('http', 'ws')}/ws`, { reconnect: { min: 20 } })
  const events: string[] = []
  const data = vi.fn()
  for (const event of ['open', 'close', 'reconnect scheduled']) client.on(event, () => events.push(event))
  client.on('data', data)
  const access_token = await tokenFor(cluster.url)
  const write = (requestid: string) => client.write({ uri: '/api/v1/info', method: 'get', requestid, access_token })
  const answered = (requestid: string) =>
    vi.waitFor(() => expect(data).toHaveBeenCalledWith(expect.objectContaining({ requestid, code: 200 })))

  write('before the first open')
  await answered('before the first open')
  await play(cluster.url, 'drop')
  await vi.waitFor(() => expect(events).toContain('close'))
  write('while closed')
  await answered('while closed')
  expect(events).toEqual(['open', 'close', 'reconnect scheduled', 'open'])
  client.destroy()
})
