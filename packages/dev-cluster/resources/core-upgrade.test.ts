import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { createCluster } from '../server'
import { ask, openWindow, play, tokenFor } from '../test-client'

const IP = '10.0.0.11'
const PACE_MS = 20

const cluster = createCluster({ address: '127.0.4.21', port: 0, quiet: true })
let url: string
let token: string
beforeAll(async () => {
  await cluster.start()
  url = cluster.url
  token = await tokenFor(url)
})
beforeEach(() => play(url, 'reset'))
afterAll(() => cluster.stop())

const get = async (path: string) => (await ask(url, 'GET', `_system/${path}`, { token })).body
const request = async (target: object) =>
  (await ask(url, 'POST', `_system/core/upgrade/${IP}`, { token, body: { version: target } })).body

it.each([
  ['completed', 'COMPLETED', true],
  ['failed', 'FAILED', false],
  ['old-version', '', false],
])('an upgrade that ends: %s', async (ends, last, isNew) => {
  await play(url, 'upgrade', { ends, pace: PACE_MS })
  const [target] = await get('core/versions')
  const before = await get('core/active_version')
  const page = await openWindow(url, token)
  page.send({ method: 'subscribe', channel: '_system' })
  await page.request('GET', 'info')
  expect(await request(target)).toEqual({ status: 'UPGRADE_REQUESTED' })
  expect(await request(target)).toEqual({ error: 'UPGRADE_ALREADY_RUNNING' })
  const heard = { broadcast: { event: 'core_upgrade', type: 'node_upgrade', status: 'DOWNLOADING_VERSION' } }
  expect(await page.next((frame) => 'broadcast' in frame && JSON.stringify(frame).includes('DOWN'))).toMatchObject(
    heard,
  )

  const statusNow = () => get(`core/upgrade_status/${IP}`).catch(() => null)
  for (let now; now?.status !== last;) now = await statusNow()
  const [{ state, version }] = await get('nodes')
  expect([state, target.version.startsWith(`${version}-`)]).toEqual(['up', isNew])
  expect((await get('core/active_version')).current).toBe(isNew ? target.version : before.current)
  page.close()
})

it('refuses a version whose package it cannot get', async () => {
  await play(url, 'upgrade', { ends: 'refused' })
  expect(await request((await get('core/versions'))[0])).toEqual({ status: 'UPGRADE_FAILED' })
  expect(await get(`core/upgrade_status/${IP}`)).toEqual({ status: '' })
})
