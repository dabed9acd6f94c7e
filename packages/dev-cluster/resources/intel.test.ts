import { afterAll, beforeAll, expect, it } from 'vitest'
import { createCluster } from '../server'
import { ask, tokenFor } from '../test-client'

const cluster = createCluster({ address: '127.0.4.43', port: 0, quiet: true })
beforeAll(() => cluster.start())
afterAll(() => cluster.stop())

async function open(host?: string) {
  const token = await tokenFor(cluster.url, 'demo', host)
  return async (method: string, path: string, body?: object) =>
    (await ask(cluster.url, method, `blueprintactions/intel/${path}`, { token, body, host })).body
}

it('finds learnings by all that was asked, 50 at most, and forgets a removed one', async () => {
  const intel = await open()
  expect(await intel('GET', 'status')).toMatchObject({ initialized: true, entries: 60 })
  const { results, total } = await intel('POST', 'search', { limit: 50 })
  expect([results.length, total]).toEqual([50, 60])

  const failed = { kinds: ['incident', 'pattern'], tags: ['invoices'], query: 'Invoice FAILED' }
  const found = await intel('POST', 'search', failed)
  expect(found).toMatchObject({ total: 1, results: [{ kind: 'incident', tags: ['invoices', 'mail'] }] })
  await intel('DELETE', found.results[0]._meta.guid)
  expect(await intel('POST', 'search', failed)).toEqual({ results: [], total: 0 })
})

it('answers nothing before it is initialized', async () => {
  const intel = await open('127.0.0.1')
  expect(await intel('POST', 'search', {})).toMatchObject({ error: 'INTEL_NOT_INITIALIZED' })
  await intel('POST', 'initialize')
  expect(await intel('POST', 'search', {})).toEqual({ results: [], total: 0 })
})
