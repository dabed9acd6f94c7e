import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { createCluster } from '../server'
import { ask, play, tokenFor } from '../test-client'

const cluster = createCluster({ address: '127.0.0.18', port: 0, quiet: true })
beforeAll(() => cluster.start())
beforeEach(() => play(cluster.url, 'reset'))
afterAll(() => cluster.stop())

async function call(user: string, method: string, path: string, body?: unknown) {
  return (await ask(cluster.url, method, path, { token: await tokenFor(cluster.url, user), body })).body
}
const guidOf = async (path: string, term: object): Promise<string> =>
  (await call('demo', 'POST', `${path}/search`, { term }))[0]._meta.guid
const scopesOf = async (user: string) => (await call(user, 'GET', 'auth/token')).scopes

it('members get the scopes of their group, for as long as they are members', async () => {
  const group = `_system/usergroups/${await guidOf('_system/usergroups', { name: 'Order desk' })}`
  const otto = await guidOf('users', { username: 'otto' })
  await call('demo', 'POST', `${group}/users/add`, { user_guid: otto })
  await call('demo', 'POST', `${group}/users/add`, { user_guid: otto })
  expect(await scopesOf('otto')).toEqual(['orders_view', 'orders_edit'])

  const members = await call('demo', 'GET', `${group}/users`)
  expect(members).toHaveLength(2)
  await call('demo', 'PUT', group, { name: 'Order desk', scope: ['orders_view'], user_guids: [] })
  expect([await call('demo', 'GET', `${group}/users`), await scopesOf('otto')]).toEqual([members, ['orders_view']])

  await call('demo', 'DELETE', `${group}/users/${otto}`)
  expect(await scopesOf('otto')).toEqual([])
})

it.each([
  ['otto', 'POST', '_system/usergroups', { name: 'x', scope: ['*'] }, { error: 'INSUFFICIENT_PERMISSIONS' }],
  ['otto', 'POST', '_system/oauth/clients', {}, { error: 'INSUFFICIENT_PERMISSIONS' }],
  ['otto', 'POST', '_system/user-activity/search', {}, { error: 'INSUFFICIENT_PERMISSIONS' }],
  ['demo', 'POST', '_system/authentication-groups', {}, { fields: ['name'] }],
  ['demo', 'POST', '_system/oauth/clients', { name: 'x' }, { fields: ['redirect_url'] }],
  ['demo', 'POST', '_system/oauth/applications', { type: 'apple' }, { fields: ['client_id', 'team_id'] }],
])('%s: %s %s %j answers %j', async (user, method, path, body, answer) => {
  expect(await call(user, method, path, body)).toMatchObject(answer)
})

it('a secret leaves the cluster once', async () => {
  const made = await call('demo', 'POST', '_system/oauth/clients', { name: 'App', redirect_url: 'https://a.example' })
  const method = { type: 'carrier', client_id: 'c', client_secret: 'typed-secret' }
  const answer = await call('demo', 'POST', '_system/oauth/applications', method)
  const lists = ['clients', 'applications'].map((list) => call('demo', 'GET', `_system/oauth/${list}`))
  expect(made.client_secret).toMatch(/^[0-9a-f]{48}$/)
  expect(JSON.stringify([answer, await Promise.all(lists)])).not.toMatch(`${made.client_secret}|typed-secret`)
})
