// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter, type Router } from 'vue-router'
import type { SessionRecord } from '#libs/records'
import { Auth } from '#core/session/auth'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { resumeSession, signInHanded } from './resume'
import { createSignIn } from './sign-in'

const INFO = { core: { version: ' v20 ' }, flags: { has_remote_auth: true } }

let vault: Map<string, SessionRecord>
let removed: unknown[][]
let left: string[]
let probe: (host: string) => Promise<unknown>
let api: (host: string, path: string) => unknown
let router: Router
let signIn: ReturnType<typeof createSignIn>

beforeEach(async () => {
  vi.useFakeTimers()
  sessionStorage.clear()
  vault = new Map()
  removed = []
  left = []
  probe = async () => ({ ok: true, status: 200, info: INFO })
  api = (_host, path) => (path === 'auth/token' ? { scopes: ['*'] } : { username: 'demo', _meta: { entity: 1 } })
  vi.stubGlobal('kelmDesktop', {
    probeCluster: (host: string) => probe(host),
    listClusters: async () =>
      [...vault.keys()].map((host, i) => ({ host, lastSeen: 5000 * (i + 1), color: '#112233' })),
    rememberCluster: async (...args: unknown[]) => void removed.push(['remembered', ...args]),
    forgetCluster: async () => {},
    vaultList: async () => [...vault.values()],
    vaultGet: async (host: string) => vault.get(host) ?? null,
    vaultSave: async (session: SessionRecord) => Boolean(vault.set(session.host, session)),
    vaultRemove: async (host: string, forget: boolean) => {
      removed.push(['removed', host, forget])
      return vault.delete(host)
    },
  })
  vi.stubGlobal('fetch', async (address: string) => {
    const { hostname, pathname } = new URL(address)
    const answer = api(hostname, pathname.replace('/api/v1/', '')) as { error?: string }
    return new Response(JSON.stringify(answer), { status: answer.error ? 401 : 200 })
  })
  ClusterRest.customHost = ''
  Auth.removeAccesstoken()
  const page = { template: '' }
  router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/', component: page },
      { path: '/:host/:rest(.*)*', component: page },
    ],
  })
  await router.push('/')
  signIn = createSignIn({ router, leaveFor: (address) => left.push(address) })
})

afterEach(() => {
  signIn.dispose()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const type = (text: string) => {
  signIn.state.hostname = text
  signIn.updateHost()
}
const save = (host: string, token: string) => vault.set(host, { host, username: 'demo', token })

it('asks a typed host once, after a pause, and leaves the window on its own cluster', async () => {
  const asked: string[] = []
  probe = async (host) => (asked.push(host), { ok: true, status: 200, info: INFO })
  ClusterRest.customHost = 'a.example'
  type('b.exam')
  await vi.advanceTimersByTimeAsync(700)
  type('b.example')
  await vi.advanceTimersByTimeAsync(800)
  expect(asked).toEqual(['b.example'])
  expect(signIn.state.hostVerified).toBe(true)
  expect(ClusterRest.customHost).toBe('a.example')
})

it('drops the answer of a host that is no longer in the field', async () => {
  let answer: (probe: object) => void = () => {}
  probe = () => new Promise((resolve) => (answer = resolve))
  type('slow.example')
  await vi.advanceTimersByTimeAsync(800)
  type('other.example')
  answer({ ok: false, reason: 'unreachable' })
  await vi.advanceTimersByTimeAsync(0)
  expect(signIn.state).toMatchObject({ hostname: 'other.example', hostIsNotOnline: false, loading: true })
})

it.each([
  { info: INFO, leaves: ['https://c.example/login?redirect=studio-localhost&studio=localhost-login'], error: null },
  {
    info: { core: { version: ' v9 ' } },
    leaves: [],
    error: "The current version of Kelm Core (v9) doesn't support signing in from Kelm Studio yet.",
  },
  {
    info: null,
    leaves: [],
    error: "The current version of Kelm Core doesn't support signing in from Kelm Studio yet.",
  },
])('submits a host that answers $info', async ({ info, leaves, error }) => {
  probe = async () => ({ ok: true, status: 200, info })
  type(' c.example ')
  await signIn.addNewHost()
  expect(left).toEqual(leaves)
  expect(signIn.state).toMatchObject({ error, submitting: false, loading: false })
})

it('signs in with a saved session, address first, and comes back to the same page of that cluster', async () => {
  save('b.example', '1-bbb')
  ClusterRest.customHost = 'a.example'
  await router.push('/a.example/users/overview?q=x')
  const addresses: string[] = []
  api = (host) => {
    addresses.push(`${host} ${router.currentRoute.value.path}`)
    return { username: 'demo' }
  }
  await signIn.recent.load()
  type('B.example')
  await signIn.addNewHost()
  expect(addresses[0]).toBe('b.example /b.example/home')
  expect(router.currentRoute.value.fullPath).toBe('/b.example/users/overview?q=x')
  expect(Auth.access_token).toBe('1-bbb')
})

it.each(['addNewHost', 'choose'] as const)(
  'leads to the sign-in page of a cluster whose saved session can not be read (%s)',
  async (press) => {
    save('b.example', '1-bbb')
    kelmDesktop!.vaultGet = async () => null
    await signIn.recent.load()
    type('b.example')
    await signIn[press]('b.example')
    expect(left).toEqual([expect.stringContaining('https://b.example/login?')])
  },
)

it('puts a signed-in window back whole when the other cluster does not answer', async () => {
  save('b.example', '1-bbb')
  ClusterRest.customHost = 'a.example'
  Auth.setAccesstoken('1-aaa')
  await router.push('/a.example/home')
  api = () => {
    throw new Error('Failed to fetch')
  }
  await signIn.recent.load()
  await signIn.autologin('b.example')
  expect([ClusterRest.customHost, Auth.access_token, router.currentRoute.value.path]).toEqual([
    'a.example',
    '1-aaa',
    '/a.example/home',
  ])
  expect(signIn.state.hostIsNotOnline).toBe(true)
})

it('signs in by itself when a cluster that was gone is back', async () => {
  save('localhost', '1-aaa')
  await router.push('/localhost/blueprints')
  const answer = { probe, api }
  probe = async () => ({ ok: false, reason: 'unreachable' })
  api = () => {
    throw new Error('Failed to fetch')
  }
  await signIn.recent.load()
  await signIn.autologin('localhost')
  await signIn.retryHost()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(signIn.state).toMatchObject({ hostIsNotOnline: true, loading: false })
  ;({ probe, api } = answer)
  await vi.advanceTimersByTimeAsync(3000)
  expect([Auth.authenticated, router.currentRoute.value.path]).toEqual([true, '/localhost/blueprints'])
})

it('does not wait for ever for a cluster that hangs', async () => {
  save('localhost', '1-aaa')
  await router.push('/localhost/home')
  const { fetch } = globalThis
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  await signIn.recent.load()
  void signIn.autologin('localhost')
  await vi.advanceTimersByTimeAsync(20_000)
  expect(signIn.state).toMatchObject({ hostIsNotOnline: true, loading: false })
  vi.stubGlobal('fetch', fetch)
  await vi.advanceTimersByTimeAsync(3000)
  expect(Auth.authenticated).toBe(true)
})

it('asks only once who signs in, when a saved session did so while the page was being loaded', async () => {
  save('localhost', '1-aaa')
  Auth.authenticated = false
  const asked: string[] = []
  api = (_host, path) => (asked.push(path), { username: 'demo' })
  await router.push('/localhost/blueprints')
  void resumeSession('/localhost/blueprints')
  await signIn.open({ prefill: '', signIn: true })
  expect([Auth.authenticated, asked]).toEqual([true, ['users/me', 'auth/token']])
})

it('leaves the window to whoever the token of its address belongs to, however slow the cluster is', async () => {
  save('localhost', '1-aaa')
  Auth.authenticated = false
  await router.push('/localhost/home')
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (address: string) => {
    await new Promise((resolve) => setTimeout(resolve, 2000))
    return fetch(address)
  })
  signInHanded('1-bbb', (ClusterRest.customHost = 'localhost'))
  void signIn.open({ prefill: '', signIn: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect([Auth.authenticated, Auth.access_token]).toEqual([true, '1-bbb'])
})

it.each([
  ['/localhost/access_token/1-bbb', '/localhost/home?access_token=1-bbb', '/oauth/?code=1&state=localhost'],
  ['/localhost/blueprints/view/canvas', '/localhost/blueprints/view/a?embed=preview', '/?hostname=localhost'],
])('leaves pages alone that sign in by themselves: %s, %s, %s', async (...addresses) => {
  save('localhost', '1-aaa')
  for (const address of addresses) expect(await resumeSession(address)).toBe(false)
  expect(Auth.access_token).toBe(null)
})

it('replaces a dead session by a fresh sign-in without forgetting the conversations', async () => {
  save('localhost', '1-old')
  api = () => ({ error: 'TOKEN_EXPIRED' })
  expect(await resumeSession('/localhost/home')).toBe(false)
  await signIn.recent.load()
  await signIn.autologin('localhost')
  expect(removed).toEqual([['removed', 'localhost', false]])
  expect(left).toEqual(['http://localhost:8000/login?redirect=studio-localhost&studio=localhost-login'])
})

it('offers a removed session back for five seconds', async () => {
  save('a.example', '1-aaa')
  await signIn.recent.load()
  await signIn.recent.remove('a.example')
  expect([signIn.recent.rows.value.length, signIn.recent.recentlyDeleted.value]).toEqual([0, true])
  await signIn.recent.undo()
  expect(vault.get('a.example')?.token).toBe('1-aaa')
  expect(removed.at(-1)).toEqual(['remembered', 'a.example', 5000, '#112233'])

  await signIn.recent.remove('a.example')
  await vi.advanceTimersByTimeAsync(5000)
  await signIn.recent.undo()
  expect([vault.size, signIn.recent.recentlyDeleted.value]).toEqual([0, false])
})

it('brings a session back whole in a plain browser too', async () => {
  vi.stubGlobal('kelmDesktop', undefined)
  const entry = {
    hostname: 'a.example',
    username: 'ada',
    access_token: '1-aaa',
    last_connected_timestamp: 5,
    cluster_color: '#112233',
    cluster_name: 'Plant',
  }
  localStorage.setItem('active_sessions', JSON.stringify({ 'a.example': entry }))
  const stored = () => JSON.parse(localStorage.getItem('active_sessions')!)
  await signIn.recent.load()
  await signIn.recent.remove('a.example')
  expect(stored()).toEqual({})
  await signIn.recent.undo()
  expect(stored()).toEqual({ 'a.example': entry })
  localStorage.clear()
})

it.each([
  ['signed in there', '/a.example/blueprints/view/g1', {}, 'demo'],
  ['signed out since', '/a.example/blueprints/view/g1', { token: '' }, undefined],
  ['somebody else', '/a.example/blueprints/view/g1', { username: 'ines' }, undefined],
  ['on a page without a copy', '/a.example/users/overview', {}, undefined],
])('while the cluster gives no answer, a window of a user who is %s', async (_, route, session, user) => {
  save('a.example', '1-aaa')
  Auth.setAccesstoken('1-aaa', (ClusterRest.customHost = 'a.example'))
  await Auth.getUser()
  vault.set('a.example', { host: 'a.example', username: 'demo', token: '1-aaa', ...session })
  // The next page of the window begins without user and token.
  Object.assign(Auth, { user: null, authenticated: false })
  Auth.removeAccesstoken()
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  await router.push(route)
  await signIn.recent.load()
  void signIn.autologin('a.example')
  await vi.advanceTimersByTimeAsync(6000)
  expect(Auth.user?.username).toBe(user)
})
