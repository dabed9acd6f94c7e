import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createCluster } from './server'
import { ask, openWindow, play, tokenFor } from './test-client'

const cluster = createCluster({ address: '127.0.4.4', port: 0, quiet: true })
let url: string
let token: string

beforeAll(async () => {
  await cluster.start()
  url = cluster.url
  token = await tokenFor(url)
})
beforeEach(() => play(url, 'reset'))
afterAll(() => cluster.stop())

const get = (path: string) => ask(url, 'GET', path, { token })

it('fail: refuses, delays or garbles the calls it names, as often as told', async () => {
  await play(url, 'fail', { method: 'get', path: 'users/', code: 'CLUSTER_BUSY', status: 503, fields: ['a'], times: 2 })
  await play(url, 'fail', { path: 'twofactorauth', raw: '<h1>Gateway</h1>', status: 502, times: 1 })
  await play(url, 'fail', { path: 'auth', delay: 150 })
  expect((await get('info')).status).toBe(200)
  expect(await get('users/me')).toMatchObject({ status: 503, body: { error: 'CLUSTER_BUSY', fields: ['a'] } })
  const page = await openWindow(url, token)
  expect(await page.request('GET', 'users/me')).toMatchObject({ code: 503 })
  expect(await page.request('GET', 'users/me')).toMatchObject({ code: 200 })
  expect(await get('twofactorauth')).toMatchObject({ status: 502, body: '<h1>Gateway</h1>' })
  const started = performance.now()
  expect(await get('auth/token')).toMatchObject({ status: 200, body: { scopes: ['*'] } })
  expect(performance.now() - started).toBeGreaterThan(140)

  await play(url, 'fail', { path: '', code: 'CLUSTER_BUSY' })
  await play(url, 'reset')
  expect((await get('users/me')).status).toBe(200)
  page.close()
})

it('release: calls that are delayed go on at once, and later ones are not', async () => {
  await play(url, 'fail', { path: 'twofactorauth', delay: 60_000, code: 'CLUSTER_BUSY', status: 503 })
  const delayed = get('twofactorauth')
  const isThere = async () => (await ask(url, 'GET', '/dev/calls')).body.calls.at(-1)?.path === 'twofactorauth'
  await expect.poll(isThere).toBe(true)
  await play(url, 'release')
  expect((await delayed).status).toBe(503)
  expect((await get('twofactorauth')).status).toBe(200)
})

it('expire: a dead token answers its code and subscribes to nothing, until the user signs in again', async () => {
  await play(url, 'expire', { user: 'demo', code: 'TOKEN_EXPIRED' })
  expect(await get('users/me')).toMatchObject({ status: 401, body: { error: 'TOKEN_EXPIRED' } })
  const ines = { token: await tokenFor(url, 'ines') }
  expect((await ask(url, 'GET', 'users/me', ines)).status).toBe(200)
  await ask(url, 'GET', '/login?redirect=studio&studio=login&user=demo')
  expect((await get('users/me')).status).toBe(200)
})

it('info: changes one flag and keeps the others', async () => {
  await play(url, 'info', { flags: { has_homeassist: false }, core: { version: 'v9' } })
  await play(url, 'info', { flags: { has_bp_deploy: true }, cluster_color: '#123456' })
  const flags = { has_remote_auth: true, has_homeassist: false, has_bp_deploy: true }
  expect((await get('info')).body).toMatchObject({ flags, core: { version: 'v9' }, cluster_color: '#123456' })
})

it('drop, down: cuts the sockets of one cluster and refuses new connections for a while', async () => {
  const page = await openWindow(url, token)
  const other = await openWindow(url, token, { headers: { host: '127.0.0.1' } })
  await play(url, 'drop')
  await page.closed
  expect(page.frames).toEqual([])

  const next = await openWindow(url, token)
  // However long the calls take, no time passes.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  await play(url, 'down', { ms: 300 })
  await next.closed
  expect(next.frames).toEqual([{ server: 'down' }])
  await expect(openWindow(url, token)).rejects.toThrow()
  await expect(get('info')).rejects.toThrow()
  expect((await ask(url, 'GET', 'info', { host: '127.0.0.1' })).status).toBe(200)
  expect(other.socket.readyState).toBe(other.socket.OPEN)
  vi.setSystemTime(Date.now() + 300)
  expect((await get('info')).status).toBe(200)
  other.close()
})

it('as: a call from the second window of somebody else, refused as theirs would be', async () => {
  const page = await openWindow(url, token)
  page.send({ method: 'subscribe', channel: 'blueprintactions:updates:bp' })
  await page.request('GET', 'info')
  const body = { event: 'marker', message: { x: 1 } }
  await play(url, 'as', { user: 'ines', method: 'POST', path: 'blueprintactions/realtime/bp', body })
  const item = { event: 'marker', websocket_id: 'dev-ines', message: { x: 1, name: 'Ines Duarte' } }
  expect(await page.next((frame) => 'broadcast' in frame)).toMatchObject({ broadcast: item })
  const refused = await play(url, 'as', { user: 'otto', method: 'GET', path: '_system/node_settings' })
  expect(refused).toEqual({ error: 'INSUFFICIENT_PERMISSIONS', reason: 'manage_node_settings' })
  page.close()
})

it('broadcast: pushes an item as it stands, to subscribers alone', async () => {
  const item = { channel_id: '_system', event: 'core_upgrade', type: 'node_upgrade', status: 'COMPLETED' }
  const [page, stranger] = [await openWindow(url, token), await openWindow(url, '1-unknown')]
  for (const one of [page, page, stranger]) one.send({ method: 'subscribe', channel: '_system' })
  await Promise.all([page.request('GET', 'info'), stranger.request('GET', 'info')])
  await play(url, 'broadcast', item)
  expect(await page.next((frame) => 'broadcast' in frame)).toEqual({ broadcast: item })

  page.send({ method: 'unsubscribe', channel: '_system' })
  await page.request('GET', 'info')
  await play(url, 'broadcast', item)
  await Promise.all([page.request('GET', 'info'), stranger.request('GET', 'info')])
  expect([page.frames, stranger.frames]).toEqual([[], []])
  page.close()
  stranger.close()
})

it('restore-plan: offers the plan once, and refuses it with a reason', async () => {
  const path = 'users/me/restore-settings'
  const restore = (revision_executed: number) => ask(url, 'POST', path, { token, body: { revision_executed } })
  const plan = { available: true, revision: { by: 'demo', executed: 1234 } }
  expect((await get(path)).body).toEqual({ available: false })
  await play(url, 'restore-plan', { plan, refuse: 'OUTSIDE_REPAIR_WINDOW' })
  expect((await restore(1234)).body).toMatchObject({ reason: 'OUTSIDE_REPAIR_WINDOW' })
  await play(url, 'restore-plan', { plan })
  expect((await restore(1)).body).toMatchObject({ reason: 'RESTORE_PLAN_CHANGED' })
  expect(await restore(1234)).toMatchObject({ status: 200, body: {} })
  expect((await get(path)).body).toEqual({ available: false })
})

it('calls: shows what was sent after a number, and never a token', async () => {
  const { next } = (await ask(url, 'GET', '/dev/calls')).body
  const body = { type: 'idea', subject: 'Wires', message: 'Thicker' }
  await ask(url, 'POST', `feedback?access_token=${token}`, { body })
  const { calls } = (await ask(url, 'GET', `/dev/calls?since=${next}`)).body
  expect(calls).toEqual([{ n: next + 1, method: 'POST', path: 'feedback', query: {}, body, user: 'demo' }])
})

it('reset: seeds again from another moment, for pages that stay connected', async () => {
  const page = await openWindow(url, token)
  const before = (await get('users/me')).body
  await ask(url, 'POST', 'users', { token, body: { username: 'extra' } })
  const now = Date.parse('2031-05-01T12:00:00Z')
  await play(url, 'reset', { now })
  const me: { _meta: { guid: string }; last_activity: number } = (await page.request('GET', 'users/me')).result
  expect(me._meta.guid).toBe(before._meta.guid)
  expect(me.last_activity).toBe(now / 1000)
  expect(await page.request('POST', 'users/search', { body: { count: true } })).toMatchObject({ result: 12 })
  page.close()
})
