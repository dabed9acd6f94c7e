import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { createCluster } from '../server'
import type { Fields, Stored } from '../store'
import { ask, openWindow, play, tokenFor } from '../test-client'
import { AUDIT_EVENTS, type AuditLogEntry } from './audit'

const cluster = createCluster({ address: '127.0.23.1', port: 0, quiet: true })
let demo: string
beforeAll(async () => {
  await cluster.start()
  demo = await tokenFor(cluster.url)
})
beforeEach(() => play(cluster.url, 'reset'))
afterAll(() => cluster.stop())

const call = async <T = Stored>(method: string, path: string, body?: unknown, token = demo) =>
  (await ask(cluster.url, method, path, { token, body })).body as T
const log = (body: object) => call<Stored<AuditLogEntry>[]>('POST', '_system/auditlogs', { limit: -1, ...body })
const set = (key: string, value: unknown) => [{ type: 'set.field', key, value }]

it('shows every kind of event from the start, to Cluster Admins alone', async () => {
  expect(new Set((await log({})).map(({ event }) => event))).toEqual(new Set(Object.keys(AUDIT_EVENTS)))
  const tomas = await tokenFor(cluster.url, 'tomas')
  for (const list of ['auditlogs', 'auditrequests']) {
    expect((await call<Fields[]>('POST', `_system/${list}`, {})).length).toBeGreaterThan(0)
    expect(await call('POST', `_system/${list}`, {}, tomas)).toMatchObject({ error: 'INSUFFICIENT_PERMISSIONS' })
  }
})

it('writes down who got full access, read a secret or deleted a storage or lifted a ban, and counts what is repeated', async () => {
  // Repeats are counted by the hour.
  const now = Date.UTC(2026, 4, 5, 12, 30)
  await play(cluster.url, 'reset', { now })
  const first = async (path: string, body: object) =>
    (await call<Stored[]>('POST', `${path}/search`, body))[0]!._meta.guid
  const admin = [{ key: 'is_root_user', value: 'on' }]

  const form = { 'content-type': 'application/x-www-form-urlencoded' }
  for (const body of ['username=mira&password=x', 'username=demo&password=x']) {
    await ask(cluster.url, 'POST', '/login', { body, headers: form })
  }
  const { _meta } = await call('POST', 'users', { username: 'new', settings: admin })
  await call('PUT', `users/${_meta.guid}`, set('firstname', 'Nia'))
  await call('PUT', `users/${_meta.guid}`, set('settings', []))
  await call('PUT', `users/${_meta.guid}`, set('settings', admin))
  await call('DELETE', `users/${_meta.guid}`)
  const secret = await first('_system/system_key_value', { term: { label: 'postmark_token' } })
  for (let times = 0; times < 3; times++) await call('GET', `_system/system_key_value/${secret}/secure`)
  const carts = await first('_system/storages', { term: { name: 'carts' } })
  const page = await openWindow(cluster.url, demo)
  await page.request('DELETE', `_system/storages/${carts}`, { body: { confirm_name: 'carts' } })
  page.close()
  await call('DELETE', `_system/ip_bans/${await first('_system/ip_bans', { term: { ip: '192.0.2.200' } })}`)

  const written = await log({ bool: { must: [{ range: { '_meta.created': { gte: now / 1000 } } }] } })
  const about = { username: 'new', user_guid: _meta.guid }
  expect(written.map(({ username, event, data }) => [username, event, data])).toMatchObject([
    ['demo', 'cluster_admin_login', { method: 'password', ip: '127.0.0.1' }],
    ['demo', 'created_user', { ...about, is_admin: true }],
    ['demo', 'created_cluster_admin', about],
    ['demo', 'revoked_cluster_admin', about],
    ['demo', 'granted_cluster_admin', about],
    ['demo', 'removed_user', { username: 'new' }],
    ['demo', 'view_secure', { label: 'postmark_token', count: 3 }],
    ['demo', 'removed_storage', { storage: 'carts', documents: 0, index_dropped: true }],
    ['demo', 'cleared_banned_ip', { ip: '192.0.2.200' }],
  ])
})
