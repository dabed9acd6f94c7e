import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { createCluster } from '../server'
import { openWindow, play, tokenFor } from '../test-client'
import type { Storage } from './storages'

const cluster = createCluster({ address: '127.0.0.17', port: 0, quiet: true })
beforeAll(() => cluster.start())
beforeEach(() => play(cluster.url, 'reset'))
afterAll(() => cluster.stop())

async function call(user: string, method: string, name: string, path = '', body: unknown = {}): Promise<object> {
  const page = await openWindow(cluster.url, await tokenFor(cluster.url, user))
  const list = await page.request('POST', '_system/storages/search', { body: { limit: -1 } })
  const storage = (list.result as (Storage & { _meta: { guid: string } })[]).find((one) => one.name === name)!
  const { result } = await page.request(method, `_system/storages/${storage._meta.guid}${path}`, { body })
  page.close()
  return result
}

it.each([
  ['otto', 'POST', 'orders', '/revisions/toggle', {}, 'INSUFFICIENT_PERMISSIONS'],
  ['otto', 'PUT', 'orders', '/reverify', {}, 'INSUFFICIENT_PERMISSIONS'],
  ['demo', 'POST', 'users', '/revisions/toggle', {}, 'STORAGE_IS_SYSTEM'],
  ['demo', 'POST', 'users', '/protected_read/toggle', {}, 'STORAGE_IS_SYSTEM'],
  ['demo', 'DELETE', 'users', '', { confirm_name: 'users' }, 'STORAGE_IS_SYSTEM'],
  ['demo', 'DELETE', 'carts', '', { confirm_name: 'orders' }, 'CONFIRM_NAME_MISMATCH'],
  ['demo', 'DELETE', 'orders', '', { confirm_name: 'orders' }, 'STORAGE_NOT_EMPTY'],
])('%s: %s %s%s %j is %s', async (user, method, name, path, body, error) => {
  expect(await call(user, method, name, path, body)).toMatchObject({ error })
})

it('changes one option and keeps the others', async () => {
  await call('demo', 'POST', 'customers', '/revisions/update', { revisions_expiry_time: '1 week' })
  await call('demo', 'POST', 'customers', '/protected_read/toggle')
  const options = { revisions: true, revisions_expiry_time: '1 week', protect_developer_read: false }
  expect(await call('demo', 'GET', 'customers')).toMatchObject({ options })
})
