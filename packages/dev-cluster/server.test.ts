import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { createCluster, type ClusterServer } from './server'
import { ask, type AskOptions, openWindow, play, tokenFor } from './test-client'

// Bodies of many megabytes take their time on a busy machine.
vi.setConfig({ testTimeout: 20_000 })
const MEGABYTE = 1024 * 1024
const SECOND = '127.0.0.1'

let cluster: ClusterServer
let url: string
let token: string

beforeAll(async () => {
  cluster = createCluster({ address: '127.0.4.2', port: 0, quiet: true })
  await cluster.start()
  url = cluster.url
  token = await tokenFor(url)
})
beforeEach(() => play(url, 'reset'))
afterAll(() => cluster.stop())

it('listens on this machine only', () => {
  for (const address of ['0.0.0.0', '192.168.1.4', '::']) expect(() => createCluster({ address })).toThrow(address)
})

describe('requests', () => {
  const big = { text: 'x'.repeat(10 * MEGABYTE) }
  const tooBig = { text: 'x'.repeat(17 * MEGABYTE) }
  const cases: [string, { method: string; path: string; token?: string; body?: unknown }, number, unknown][] = [
    ['no token', { method: 'GET', path: 'users/me', token: '' }, 401, { error: 'INVALID_ACCESS_TOKEN' }],
    ['unknown token', { method: 'GET', path: 'users/me', token: '1-abc' }, 401, { error: 'INVALID_ACCESS_TOKEN' }],
    ['info takes no token', { method: 'GET', path: 'info', token: '' }, 200, { core: { version: 'v20.4.1' } }],
    ['unknown path', { method: 'GET', path: 'nothing/here' }, 404, { error: 'ROUTE_NOT_FOUND' }],
    ['path that cannot be decoded', { method: 'GET', path: 'users/%E0%A4%A' }, 404, { error: 'ROUTE_NOT_FOUND' }],
    ['other method', { method: 'PATCH', path: 'users/me' }, 405, { error: 'METHOD_NOT_ALLOWED' }],
    ['unknown record', { method: 'GET', path: 'users/0' }, 404, { error: 'DOCUMENT_NOT_FOUND' }],
    ['lower-case method', { method: 'post', path: 'feedback', body: {} }, 200, {}],
    ['10 MB', { method: 'POST', path: 'feedback', body: big }, 200, {}],
    ['17 MB', { method: 'POST', path: 'feedback', body: tooBig }, 413, { error: 'REQUEST_BODY_TOO_LARGE' }],
  ]

  it.each(cases)('are answered alike over HTTP and the socket: %s', async (_, request, status, body) => {
    const { method, path, token: own = token } = request
    expect(await ask(url, method, path, { token: own, body: request.body })).toMatchObject({ status, body })
    const page = await openWindow(url, own)
    expect(await page.request(method, path, { body: request.body })).toMatchObject({ code: status, result: body })
    page.close()
  })

  it('refuses a body that is not JSON, and goes on after a frame that is not', async () => {
    const refused = await ask(url, 'POST', 'feedback', { token, body: '{"half":' })
    expect(refused).toMatchObject({ status: 400, body: { error: 'INVALID_BODY' } })
    const page = await openWindow(url, token)
    for (const text of ['{"half":', 'null', '[]', '7']) page.socket.send(text)
    expect(await page.request('GET', 'twofactorauth')).toMatchObject({ code: 200, result: [{ type: 'totp' }] })
    page.close()
  })

  it('merges a query in the path and shows every value as text', async () => {
    const page = await openWindow(url, token)
    await page.request('get', 'info?mode=update&type=a%20b', { query: { production: true, limit: 3, none: null } })
    const { calls } = (await ask(url, 'GET', '/dev/calls')).body
    const query = { mode: 'update', type: 'a b', production: 'true', limit: '3' }
    expect(calls.at(-1)).toMatchObject({ method: 'GET', path: 'info', query, user: 'demo' })
    page.close()
  })

  it('takes the path with an entity, and a token that lost its beginning', async () => {
    const answer = await ask(url, 'GET', '/1/api/v1/users/me', { token: token.slice(2) })
    expect(answer.body).toMatchObject({ username: 'demo', _meta: { entity: 1 } })
  })

  it('tells a page that its POST made a record', async () => {
    const page = await openWindow(url, token)
    expect(await page.request('POST', 'users', { body: { username: 'new' } })).toMatchObject({ code: 201 })
    expect(await page.request('POST', 'users/search', { body: {} })).toMatchObject({ code: 200 })
    expect((await ask(url, 'POST', 'users', { token, body: { username: 'newer' } })).status).toBe(200)
    page.close()
  })
})

it('is two clusters, each with its own name, flags, data and tokens', async () => {
  const info = async (host?: string) => (await ask(url, 'GET', 'info', { host })).body
  expect(await info('localhost:8000')).toMatchObject({ host: 'localhost', production: false, cluster_color: '#14b8a6' })
  expect(await info(SECOND)).toMatchObject({ host: SECOND, production: true, flags: { has_bp_deploy: true } })
  expect((await ask(url, 'GET', 'users/me', { token, host: SECOND })).status).toBe(401)

  const other = await tokenFor(url, 'demo', SECOND)
  await ask(url, 'POST', 'users', { token: other, host: SECOND, body: { username: 'only-there' } })
  const names = async (host: string, own: string) =>
    (await ask(url, 'POST', 'users/search', { token: own, host, body: { limit: -1 } })).body.length
  expect([await names('localhost', token), await names(SECOND, other)]).toEqual([12, 13])
  await play(url, 'reset', {}, SECOND)
  expect((await ask(url, 'GET', 'info', { host: 'rebound.example' })).status).toBe(403)
})

describe('origins', () => {
  const own = () => url
  const cases: [string, string | (() => string) | undefined, boolean, boolean][] = [
    ['the studio in development', 'http://localhost:5173', true, true],
    ['a name below localhost', 'http://preview.localhost:4000', true, true],
    ['the cluster itself', own, false, true],
    ['none', undefined, false, true],
    ['the desktop scheme', 'kelm-studio://app', false, false],
    ['the desktop runtime', 'http://app.kelm-studio.localhost', false, false],
    ['a view of the desktop', 'http://a1f0.kelm-studio.localhost', false, false],
    ['another site', 'https://elsewhere.example', false, false],
    ['a site that only looks local', 'http://localhost.elsewhere.example', false, false],
  ]
  it.each(cases)('%s', async (_, from, echoed, admitted) => {
    const origin = typeof from === 'function' ? from() : from
    const headers: Record<string, string> = origin ? { origin } : {}
    for (const [method, path, status] of [
      ['OPTIONS', 'users/me', 204],
      ['GET', 'users/me', 401],
    ] as const) {
      const answer = await ask(url, method, path, { headers })
      expect(answer.status).toBe(status)
      expect(answer.headers['access-control-allow-origin']).toBe(echoed ? origin : undefined)
      expect(answer.headers['access-control-allow-credentials']).toBe(echoed ? 'true' : undefined)
      expect(answer.headers['access-control-allow-headers']).toContain('x-entity')
    }
    const opened = openWindow(url, token, { headers }).then((page) => page.close())
    if (admitted) await opened
    else await expect(opened).rejects.toThrow('403')
    expect((await ask(url, 'POST', '/dev/quiet', { headers })).status).toBe(admitted ? 200 : 403)
  })
})

describe('the sign-in page', () => {
  const studio = '/login?redirect=studio&studio=login'
  const form = (username: string, password: string) => ({
    body: new URLSearchParams({ username, password }).toString(),
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
  })

  it('sends a studio back with a token that works', async () => {
    const answer = await ask(url, 'POST', studio, { ...form('ines', 'anything'), host: 'localhost:8000' })
    const location = answer.headers['location'] ?? ''
    expect(answer.status).toBe(302)
    expect(location).toMatch(/^http:\/\/localhost:5173\/localhost\/access_token\/1-[0-9a-f]{48}$/)
    const me = await ask(url, 'GET', 'users/me', { token: location.split('/').at(-1) })
    expect(me.body.username).toBe('ines')
  })

  const cases: [string, string, string, AskOptions, number, string][] = [
    ['one link signs in', 'GET', `${studio}&user=mira`, {}, 302, ''],
    ['a wrong password', 'POST', studio, form('demo', 'wrong'), 401, 'not right'],
    ['an unknown name, shown as text', 'POST', studio, form('<b>', 'x'), 401, '&#60;b&#62;'],
    ['without a studio it ends there', 'POST', '/login', form('demo', 'x'), 200, 'You are signed in as demo'],
    ['half a studio is none', 'GET', '/login?redirect=studio&studio=other&user=demo', {}, 200, 'You are signed in'],
  ]
  it.each(cases)('%s', async (_, method, path, options, status, text) => {
    const answer = await ask(url, method, path, options)
    expect([answer.status, answer.body]).toEqual([status, expect.stringContaining(text)])
  })
})

it('gives the same token after a restart', async () => {
  const next = createCluster({ address: '127.0.4.3', port: 0, quiet: true })
  await next.start()
  expect(await tokenFor(next.url)).toBe(token)
  await next.stop()
})

it('keeps what was changed through a sudden end, and sets an unreadable file aside', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'cluster-'))
  const keep = join(folder, 'data', 'cluster.json')
  const start = async () => {
    const server = createCluster({ address: '127.0.4.3', port: 0, quiet: true, keep })
    await server.start()
    return server
  }
  const count = async (server: ClusterServer, host: string) => {
    const options = { token: await tokenFor(server.url, 'demo', host), host, body: { count: true } }
    return (await ask(server.url, 'POST', 'users/search', options)).body
  }

  const first = await start()
  const user = await ask(first.url, 'POST', 'users', { token, body: { username: 'gone' } })
  await ask(first.url, 'DELETE', `users/${user.body._meta.guid}`, { token })
  await ask(first.url, 'POST', 'users', { token, body: { username: 'kept' } })
  // Half a line, as a full disk leaves it.
  appendFileSync(`${keep}.changes`, '\n["localhost",["users"')
  const second = await start()
  expect([await count(second, 'localhost'), await count(second, SECOND)]).toEqual([13, 12])
  await Promise.all([first.stop(), second.stop()])

  const report = vi.spyOn(console, 'error').mockImplementation(() => {})
  writeFileSync(keep, '{"localhost": {"coll')
  const third = await start()
  expect(await count(third, 'localhost')).toBe(12)
  await third.stop()
  expect(report).toHaveBeenCalledOnce()
  const aside = readdirSync(join(folder, 'data')).find((name) => name.includes('unreadable')) ?? ''
  expect(readFileSync(join(folder, 'data', aside), 'utf8')).toBe('{"localhost": {"coll')
  rmSync(folder, { recursive: true })
})
