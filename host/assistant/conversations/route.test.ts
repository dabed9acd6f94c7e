import { expect, onTestFinished, test } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createGrants } from '../gate/grants'
import { createRoute } from './route'

test('an engine calls tools with its own token, on one path, and no browser does', async () => {
  const grants = createGrants()
  const log = recordingLog()
  const route = createRoute({
    grants,
    log,
    serverInfo: { name: 'studio', version: '1' },
    instructionsFor: ({ cluster }) => `on ${cluster}`,
    listTools: async () => [],
    async callTool({ cluster }, name) {
      throw new Error(`${name} on ${cluster}`)
    },
  })
  onTestFinished(() => route.stop())
  const token = grants.issue('conv-1', 'a.example')
  expect(await Promise.all([route.start(), route.start()])).toEqual([true, true])
  const url = route.url()!

  const ask = async (address: string, bearer: string, method = 'initialize', headers = {}) => {
    const response = await fetch(address, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${bearer}`, ...headers },
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method, params: { name: 'get_flow' } }),
    })
    return [response.status, JSON.stringify(await response.json())]
  }
  for (const address of [url, `${url}/`, `${url}?x`]) expect((await ask(address, token))[1]).toContain('on a.example')
  expect(await ask(url, token, 'tools/call')).toEqual([200, expect.stringContaining('get_flow on a.example')])
  expect((await ask(`${url}/x`, token))[0]).toBe(404)
  expect((await ask(`${url}/x`, 'guess'))[0]).toBe(401)
  expect((await ask(url, token, 'initialize', { Origin: 'http://a.example' }))[0]).toBe(403)

  await route.stopIfIdle()
  expect(route.url()).toBe(url)
  grants.revoke('conv-1')
  expect((await ask(url, token))[0]).toBe(401)
  await route.stopIfIdle()
  expect(route.url()).toBeNull()
  expect(log.lines.join()).not.toContain(token)
})
