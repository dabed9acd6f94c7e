import { once } from 'node:events'
import { get, type IncomingMessage } from 'node:http'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { createCluster } from '../server'
import { ask, openWindow, play, tokenFor } from '../test-client'

// Files of many megabytes take their time on a busy machine.
vi.setConfig({ testTimeout: 20_000 })
const cluster = createCluster({ address: '127.0.4.5', port: 0, quiet: true })
let url: string
let demo: string
let ines: string

beforeAll(async () => {
  await cluster.start()
  url = cluster.url
  ;[demo, ines] = await Promise.all([tokenFor(url), tokenFor(url, 'ines')])
})
beforeEach(() => play(url, 'reset'))
afterAll(() => cluster.stop())

it('merges the scopes of a user and of the groups', async () => {
  const { body } = await ask(url, 'GET', 'auth/token', { token: await tokenFor(url, 'mira') })
  expect(body).toEqual({ scopes: ['orders_view', 'orders_edit'] })
})

describe('users', () => {
  const admin = [{ key: 'is_root_user', value: 'on' }]
  const cases: [string, { username?: string; [field: string]: unknown }, string][] = [
    ['a taken name', { username: 'ines' }, 'USERNAME_TAKEN'],
    ['no name', { firstname: 'Nobody' }, 'INVALID_BODY'],
    ['a short password', { username: 'x', password: '1234567' }, 'PASSWORD_TOO_SHORT'],
  ]
  it.each(cases)('refuses %s', async (_, body, error) => {
    expect((await ask(url, 'POST', 'users', { token: demo, body })).body.error).toBe(error)
  })

  it('lets only a Cluster Admin make admins, also of those who are one in the other way', async () => {
    const set = (key: string, value: unknown) => [{ type: 'set.field', key, value }]
    const manager = [{ key: 'setting_manage_users', value: 'on' }]
    const { body: me } = await ask(url, 'GET', 'users/me', { token: ines })
    const other = { username: 'root', settings: admin }
    const { body: root } = await ask(url, 'POST', 'users', { token: demo, body: other })
    const put = (token: string, { _meta }: { _meta: { guid: string } }, key: string, value: unknown) =>
      ask(url, 'PUT', `users/${_meta.guid}`, { token, body: set(key, value) })
    await put(demo, me, 'settings', manager)
    const refused = { status: 403, body: { reason: 'is_root_user' } }
    expect(await put(ines, me, 'settings', admin)).toMatchObject(refused)
    expect(await put(ines, me, 'permissions_group', 'admin')).toMatchObject(refused)
    expect(await put(ines, root, 'permissions_group', 'admin')).toMatchObject(refused)
    await put(demo, me, 'permissions_group', 'admin')
    expect(await put(ines, me, 'settings', admin)).toMatchObject(refused)
    expect((await ask(url, 'POST', 'users', { token: ines, body: { username: 'plain' } })).status).toBe(200)
  })

  it('keeps no password and nobody removes their own account', async () => {
    const body = { username: 'new', password: 'long enough' }
    expect((await ask(url, 'POST', 'users', { token: demo, body })).body).not.toHaveProperty('password')
    const { body: me } = await ask(url, 'GET', 'users/me', { token: demo })
    const removed = await ask(url, 'DELETE', `users/${me._meta.guid}`, { token: demo })
    expect(removed.body.error).toBe('CANNOT_REMOVE_SELF')
  })
})

it('gives node settings to those who manage them, and shows a new colour in info', async () => {
  expect((await ask(url, 'GET', '_system/node_settings', { token: ines })).status).toBe(403)
  const { body: settings } = await ask(url, 'GET', '_system/node_settings', { token: demo })
  expect([Object.keys(settings).length, settings.cluster_name]).toEqual([61, 'Halden & Moss'])
  const body = { settings: { ...settings, cluster_color: '#0ea5e9', unknown_key: 'kept' } }
  const { body: stored } = await ask(url, 'POST', '_system/node_settings', { token: demo, body })
  expect(stored).toEqual(body.settings)
  expect((await ask(url, 'GET', 'info')).body.cluster_color).toBe('#0ea5e9')
})

describe('presence', () => {
  const channel = 'blueprintactions:updates:bp'
  const heard = (frame: object) => 'broadcast' in frame

  it('tells everybody who comes, goes and drops off', async () => {
    const [robin, other] = [await openWindow(url, demo), await openWindow(url, ines)]
    robin.send({ method: 'subscribe', channel })
    await robin.request('POST', 'blueprintactions/users/join/bp')
    await other.request('POST', 'blueprintactions/users/join/bp')
    for (const { id } of [robin, other]) {
      const item = { channel_id: channel, event: 'user-joined', websocket_id: id, message: { websocket_id: id } }
      expect(await robin.next(heard)).toMatchObject({ broadcast: item })
    }
    const list = await robin.request('GET', 'blueprintactions/users/list/bp')
    expect(list.result).toMatchObject({ members: [{ username: 'demo' }, { username: 'ines', firstname: 'Ines' }] })
    other.close()
    expect(await robin.next(heard)).toMatchObject({ broadcast: { event: 'user-left', websocket_id: other.id } })
    await robin.request('POST', 'blueprintactions/users/leave/bp')
    expect(await robin.request('GET', 'blueprintactions/users/list/bp')).toMatchObject({ result: { members: [] } })
    robin.close()
  })

  it('relays an event to all, the sender included, with the identity that the cluster knows', async () => {
    const [robin, other] = [await openWindow(url, demo), await openWindow(url, ines)]
    for (const page of [robin, other]) page.send({ method: 'subscribe', channel })
    await other.request('GET', 'info')
    const body = { event: 'simdata_request', message: { key: 7, username: 'forged' }, target_websocket_id: other.id }
    await robin.request('POST', 'blueprintactions/realtime/bp', { body })
    for (const page of [robin, other]) {
      const { broadcast } = await page.next(heard)
      const message = { key: 7, username: 'demo', name: 'Robin Vale', websocket_id: robin.id }
      expect(broadcast).toMatchObject({ ...body, websocket_id: robin.id, message })
      page.close()
    }
  })
})

describe('live logs', () => {
  const follow = async (query: string) => {
    const sent = get(`${url}/api/v1/_system/logs/stream?access_token=${demo}&${query}`, { agent: false })
    const [stream] = (await once(sent, 'response')) as [IncomingMessage]
    return stream
  }

  it('sends the lines that the filter lets through, and never a query', async () => {
    const stream = await follow('level=warn&scope=HTTP,auth')
    await ask(url, 'GET', `users/me?secret=1`, { token: demo })
    await ask(url, 'GET', `nothing?secret=1`, { token: demo })
    const [chunk] = await once(stream, 'data')
    const [event, data] = String(chunk).trim().split('\n')
    expect([stream.headers['content-type'], event]).toEqual(['text/event-stream', 'event: log'])
    const message = expect.stringMatching(/^GET \/api\/v1\/nothing 404 in \d+ ms$/)
    expect(JSON.parse(data!.slice('data: '.length))).toMatchObject({ level: 'warn', label: 'HTTP', message })
    stream.destroy()
  })

  it('refuses a sixth reader and those who are no Cluster Admin', async () => {
    const refused = await ask(url, 'GET', '_system/logs/stream', { token: ines })
    expect(refused).toMatchObject({ status: 403, body: { error: 'INSUFFICIENT_PERMISSIONS' } })
    const streams = await Promise.all(Array.from({ length: 5 }, () => follow('')))
    const sixth = await ask(url, 'GET', '_system/logs/stream', { token: demo })
    expect(sixth).toMatchObject({ status: 429, body: { error: 'TOO_MANY_LOG_SUBSCRIBERS' } })
    for (const stream of streams) stream.destroy()
    const page = await openWindow(url, demo)
    await vi.waitFor(async () => {
      const answer = await page.request('GET', '_system/logs/stream')
      expect(answer).toEqual({ code: 500, result: { error: 'STREAMING_UNSUPPORTED' } })
    })
    page.close()
  })
})

describe('uploads', () => {
  async function upload(name: string, data: string, query = 'directory=public&path=img%2Flogos') {
    const form = new FormData()
    form.append(name, new Blob([data], { type: 'image/svg+xml' }), name)
    const encoded = new Response(form)
    const file = `filename=${name}&filesize=${data.length}&filetype=image%2Fsvg%2Bxml`
    const path = `/1/api/v1/_system/assets/stream?${query}&${file}`
    const headers = { 'content-type': encoded.headers.get('content-type')!, 'x-entity': '1' }
    return ask(url, 'POST', path, { token: demo, headers, body: Buffer.from(await encoded.arrayBuffer()) })
  }

  it('serves a public file to everybody, and no other', async () => {
    const first = await upload('a.svg', '<svg/>')
    expect(first.body).toEqual({ type: 'image/svg+xml', name: 'a.svg', assets_guid: expect.any(String) })
    expect((await upload('a.svg', '<svg id="2"/>')).body.assets_guid).toBe(first.body.assets_guid)
    const served = await ask(url, 'GET', '/static/img/logos/a.svg')
    expect([served.body, served.headers['content-type']]).toEqual(['<svg id="2"/>', 'image/svg+xml'])

    await upload('b.svg', 'private', 'directory=system_assets')
    for (const path of ['/static/b.svg', '/static/..%2Fsystem_assets%2Fb.svg', '/static/%E0%A4%A']) {
      expect((await ask(url, 'GET', path)).status).toBe(404)
    }
  })

  it('refuses programs and more than 10 MB', async () => {
    expect(await upload('a.exe', 'MZ')).toMatchObject({ status: 400, body: { error: 'FILE_TYPE_NOT_ALLOWED' } })
    for (const size of [10 * 1024 * 1024 + 1, 20 * 1024 * 1024]) {
      expect(await upload('a.bin', 'x'.repeat(size))).toMatchObject({ status: 413, body: { error: 'FILE_TOO_LARGE' } })
    }
  })
})
