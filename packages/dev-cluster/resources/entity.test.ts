import { afterAll, beforeAll, expect, it } from 'vitest'
import { createCluster } from '../server'
import { ask, tokenFor } from '../test-client'

const cluster = createCluster({ address: '127.0.4.9', port: 0, quiet: true })
let demo: string
beforeAll(async () => {
  await cluster.start()
  demo = await tokenFor(cluster.url)
})
afterAll(() => cluster.stop())

const call = async (method: string, path: string, body?: unknown) =>
  (await ask(cluster.url, method, `_system/entity${path}`, { token: demo, body })).body

it('finds a domain by the name that it had, and lets no two have one name', async () => {
  const shop = { name: 'one.example', type: 'CNAME', template_login: 'a' }
  for (const name of ['one.example', 'two.example']) await call('POST', '/domains', { ...shop, name })
  expect(await call('POST', '/domains', shop)).toEqual({ error: 'DOMAIN_ALREADY_EXISTS', fields: ['name'] })
  expect(await call('PUT', '/domains', { originalname: 'two.example', name: 'one.example' })).toMatchObject({
    error: 'DOMAIN_ALREADY_EXISTS',
  })
  await call('PUT', '/domains', { originalname: 'one.example', name: 'new/one.example', type: 'FORWARD', value: 'x' })
  await call('PUT', '', { type: 'CNAME', name: cluster.url, template_security: 'b' })
  await call('DELETE', '/domains/two.example')
  const { domains, ...templates } = await call('GET', '/information')
  expect(domains).toContainEqual({ ...shop, name: 'new/one.example', type: 'FORWARD', value: 'x' })
  expect(domains.map(({ name }: { name: string }) => name)).not.toContain('two.example')
  expect(templates).toMatchObject({ template_login: '', template_security: 'b' })
  expect(await call('DELETE', '/domains/new%2Fone.example')).toEqual({})
})
