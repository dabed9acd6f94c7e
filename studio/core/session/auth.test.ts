import { expect, test, vi } from 'vitest'
import type { SessionRecord } from '#libs/records'
import { createAuth, type UserRecord } from './auth'
import { createClusterRest, isNoAnswer } from '../cluster/cluster-rest'
import { createEventhub } from '../events/eventhub'
import { LastUsers } from './last-users'

const asked = (answers: Record<string, () => unknown>) =>
  vi.fn(async (address: string) => {
    const answer = await answers[new URL(address).pathname.replace('/api/v1/', '')]!()
    return new Response(JSON.stringify(answer), { status: (answer as { error?: string }).error ? 401 : 200 })
  })

function setup(answers: Record<string, () => unknown> = {}, stored = new Map<string, string>()) {
  const send = asked({
    'users/me': () => ({ username: 'ines', scope: ['stale'], _meta: { entity: 1 } }),
    'auth/token': () => ({ scopes: ['users_*'] }),
    ...answers,
  })
  const rest = createClusterRest(send as unknown as typeof fetch)
  rest.customHost = 'a.example'
  const steps: unknown[][] = []
  /** The saved sessions, by host. */
  const saved = new Map<string, SessionRecord>()
  const step =
    (name: string) =>
    async (...args: unknown[]) =>
      steps.push([name, ...args]) > 0
  const hub = createEventhub()
  hub.on('show-login', () => steps.push(['show-login', stored.size]))
  hub.on('user', (user: UserRecord) => steps.push(['user', user.username]))
  const auth = createAuth({
    rest,
    hub,
    sessions: { get: async (host) => saved.get(host) ?? null, save: step('save'), remove: step('remove') },
    clusters: {
      remember: async (host) => void steps.push(['remember', host]),
      forget: async (host) => void steps.push(['forget', host]),
    },
    lastUsers: LastUsers,
    storage: () => ({
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, value) => void stored.set(key, value),
      removeItem: (key) => void stored.delete(key),
    }),
    demoHost: 'demo.',
  })
  return { auth, rest, send, stored, saved, steps }
}

test.each([
  ['abc', '1-abc'],
  ['1-abc', '1-abc'],
  ['abZc', 'abZc'],
  ['abzc', '1-abzc'],
])('the token %s is held as %s', (given, held) => {
  const { auth, stored } = setup()
  auth.setAccesstoken(given)
  expect([auth.access_token, stored.get('access_token')]).toEqual([held, held])
})

test('the next page of the window takes the token over on the same cluster, and shows it to no other', async () => {
  const { auth, stored } = setup()
  auth.setAccesstoken('t')
  const { auth: next, rest, send } = setup({}, stored)
  rest.customHost = 'typed.example'
  expect(await next.checkLoggedIn()).toBe(false)
  await rest.request('GET', 'users/me')
  expect(JSON.stringify(send.mock.calls)).not.toContain('1-t')
  rest.customHost = 'A.example'
  expect([next.getAccesstoken(), next.tokenFor('a.example')]).toEqual(['1-t', '1-t'])
})

test('signing in loads the user with the scopes of the token, and keeps the session', async () => {
  const { auth, steps } = setup()
  auth.setAccesstoken('t')
  await auth.getUser()
  expect(auth).toMatchObject({ authenticated: true, user: { username: 'ines', scope: ['users_*'] } })
  await auth.saveCurrentSession('a.example')
  expect(steps).toEqual([
    ['user', 'ines'],
    ['save', { host: 'a.example', username: 'ines', token: '1-t' }],
    ['remember', 'a.example'],
  ])
})

test.each([
  ['of a user who was renamed gets the new name', '1-t', ['ines']],
  ['of somebody else stays', '1-theirs', []],
])('a saved session %s', async (_, token, names) => {
  const { auth, saved, steps } = setup()
  saved.set('a.example', { host: 'a.example', username: 'agnes', token })
  auth.setAccesstoken('t')
  await auth.getUser()
  await new Promise((resolve) => setTimeout(resolve))
  const sessions = steps.flatMap(([step, session]) => (step === 'save' ? (session as SessionRecord) : []))
  expect(sessions.map(({ username }) => username)).toEqual(names)
})

test('without an answer about the token its user has no scopes', async () => {
  const { auth } = setup({ 'auth/token': () => ({ error: 'ROUTE_NOT_FOUND' }) })
  auth.setAccesstoken('t')
  expect(await auth.getUser()).not.toHaveProperty('scope')
})

test('whoever has no list of settings is signed in, and may do nothing that asks for one', async () => {
  const { auth } = setup({ 'users/me': () => ({ username: 'ines', settings: {} }) })
  auth.setAccesstoken('t')
  await auth.getUser()
  expect(auth.hasAccessTo('is_root_user')).toBe(false)
})

test('signing out runs in order, and forgets the conversations only when it is deliberate', async () => {
  const { auth, steps } = setup()
  auth.setAccesstoken('t')
  await auth.logout()
  expect(steps).toEqual([
    ['remove', 'a.example', false],
    ['forget', 'a.example'],
    ['show-login', 0],
  ])
  expect(auth).toMatchObject({ authenticated: false, user: {}, access_token: null })
  await auth.logout({ forget: true })
  expect(steps[3]).toEqual(['remove', 'a.example', true])
})

test.each([
  { whose: 'their own', session: { username: 'ines', token: 't' }, goes: [true, true] },
  { whose: 'a newer one of theirs', session: { username: 'ines', token: '1-new' }, goes: [false, true] },
  { whose: "somebody else's", session: { username: 'tomas', token: '1-other' }, goes: [false, false] },
])('a session that ends, and a sign-out, take the saved one along: $whose -> $goes', async ({ session, goes }) => {
  const isTaken = async (forget: boolean) => {
    const { auth, saved, steps } = setup()
    auth.setAccesstoken('t')
    await auth.getUser()
    saved.set('a.example', { host: 'a.example', ...session })
    await auth.logout({ forget })
    expect(auth.access_token).toBe(null)
    return steps.some(([step]) => step === 'remove')
  }
  expect([await isTaken(false), await isTaken(true)]).toEqual(goes)
})

test('a user who arrives after the sign-out does not sign the window in again', async () => {
  let arrive = (_user: unknown) => {}
  const { auth } = setup({ 'users/me': () => new Promise((resolve) => (arrive = resolve)) })
  auth.setAccesstoken('t')
  const loading = auth.getUser().catch((error: unknown) => error)
  await auth.logout()
  arrive({ username: 'ines' })
  expect(isNoAnswer(await loading)).toBe(true)
  expect(auth).toMatchObject({ authenticated: false, user: {} })
})

test('a token never goes to a second cluster, and signs out of the one that it belongs to', async () => {
  const { auth, rest, send, steps } = setup()
  auth.setAccesstoken('t')
  await auth.getUser()
  send.mockClear()
  rest.customHost = 'typed.example'
  expect(isNoAnswer(await rest.request('GET', 'x').catch((error: unknown) => error))).toBe(true)
  expect(send).not.toHaveBeenCalled()
  await auth.logout()
  expect(steps).toContainEqual(['remove', 'a.example', false])

  auth.setAccesstoken('new')
  expect(auth.tokenFor('typed.example')).toBe('1-new')
})

test.each([
  { error: 'TOKEN_EXPIRED', keeps: false },
  { error: 'INTERNAL_ERROR', keeps: '1-t' },
])('a check that ends with $error leaves the token $keeps', async ({ error, keeps }) => {
  const { auth } = setup({ 'users/me': () => ({ error }) })
  auth.setAccesstoken('t')
  expect(await auth.checkLoggedIn()).toBe(false)
  expect(auth.getAccesstoken()).toBe(keeps)
})

test('what a user may do follows the settings of the user signed in now', async () => {
  let settings = [
    { key: 'is_root_user', value: 'off' },
    { key: 'setting_edit_blueprints', value: 'on' },
  ]
  const { auth, rest } = setup({ 'users/me': () => ({ settings }) })
  const may = () => ['setting_edit_blueprints', 'setting_save_blueprints'].map(auth.hasAccessTo)
  expect(may()).toEqual([false, false])
  auth.setAccesstoken('t')
  await auth.getUser()
  expect(may()).toEqual([true, false])
  settings = [{ key: 'is_root_user', value: 'on' }]
  await auth.getUser()
  expect(may()).toEqual([true, true])
  expect(auth.isDemo()).toBe(false)
  rest.customHost = 'demo.example'
  expect(auth.isDemo()).toBe(true)
  auth.removeUser()
  expect(may()).toEqual([false, false])
})
