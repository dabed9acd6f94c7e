import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createCluster } from '../server'
import { ask, tokenFor } from '../test-client'

const cluster = createCluster({ address: '127.0.4.20', port: 0, quiet: true })
let token: string
let listener: Server
let port: number
beforeAll(async () => {
  await cluster.start()
  token = await tokenFor(cluster.url)
  listener = createServer((_, response) => response.end()).listen(0, '127.0.0.1')
  await once(listener, 'listening')
  ;({ port } = listener.address() as AddressInfo)
})
afterAll(async () => {
  listener.close()
  await cluster.stop()
})

const call = async (method: string, path: string, body?: object) =>
  (await ask(cluster.url, method, `_system/service-providers${path}`, { token, body })).body

it('really connects, to this machine only, and notices when nobody listens any more', async () => {
  const fields = { relay: { url: `http://127.0.0.1:${port}/hook` }, redis: { host: 'localhost', port } }
  const guids: string[] = []
  for (const [type, values] of Object.entries(fields)) {
    guids.push((await call('POST', '', { name: type, type, fields: values }))._meta.guid)
  }
  const test = () => Promise.all(guids.map((guid) => call('POST', `/${guid}/test`)))
  expect(await test()).toEqual([{ ok: true }, { ok: true }])

  listener.closeAllConnections()
  await new Promise((resolve) => listener.close(resolve))
  expect(await test()).toEqual(guids.map(() => ({ ok: false, error: 'ECONNREFUSED' })))

  await call('PATCH', `/${guids[0]}`, { fields: { url: 'http://192.0.2.1/hook' } })
  await call('PATCH', `/${guids[1]}`, { fields: { host: '192.0.2.1' } })
  expect(await test()).toEqual(guids.map(() => ({ ok: false, error: 'ADDRESS_NOT_ON_THIS_MACHINE' })))
})

it('keeps a secret that was not sent, takes one away on an empty text, and gives none out', async () => {
  const made = await call('POST', '', { name: 'm', type: 'messagebird', fields: { access_key: 'marked' } })
  const stored = async () => {
    const { providers } = await call('GET', '')
    expect(JSON.stringify(providers)).not.toContain('marked')
    return providers.find(({ name }: { name: string }) => name === 'm').secrets
  }
  await call('PATCH', `/${made._meta.guid}`, { fields: { originator: 'Shop' } })
  expect(await stored()).toEqual({ access_key: 'set' })
  expect(await call('PATCH', `/${made._meta.guid}`, { fields: { access_key: '' } })).toMatchObject({
    error: 'INVALID_BODY',
    fields: ['access_key'],
  })
})
