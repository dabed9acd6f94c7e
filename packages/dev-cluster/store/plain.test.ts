import { expect, test } from 'vitest'
import type { UserRecord } from '../rights'
import { createStore } from '../store'
import { plainRoutes, type PlainCollection } from './plain'

interface Group {
  name: string
  secret?: string
}

const user = (...keys: string[]): UserRecord => ({
  _meta: { guid: 'u' },
  username: 'ines',
  settings: keys.map((key) => ({ key, value: 'on' })),
})

function open(row: Partial<PlainCollection<Group>> = {}) {
  const records = createStore({ seed: 'test' }).collection<Group>('groups')
  const routes = plainRoutes<Group>({ path: 'groups', records, writes: 'manage_usergroups', ...row })
  function call(method: string, path: string, body?: unknown, by = user('manage_usergroups'), guid = '') {
    const route = routes.find((one) => one.method === method && one.path === path)!
    return route.answer({ user: by, params: { guid }, query: {}, body })
  }
  return { records, routes, call }
}

test('one row gives the calls of a collection, and writing takes the permission', () => {
  const { call, records } = open()
  const made = call('POST', 'groups', { name: 'A', more: 1 }) as { _meta: { guid: string } }
  const { guid } = made._meta
  expect(call('GET', 'groups/:guid', undefined, user(), guid)).toMatchObject({ name: 'A', more: 1 })
  expect(call('POST', 'groups/search', { term: { name: 'a' } }, user())).toEqual([made])
  const rename = [{ type: 'set.field', key: 'name', value: 'B' }]
  expect(call('PUT', 'groups/:guid', rename, user('is_root_user'), guid)).toMatchObject({ name: 'B', more: 1 })

  for (const [method, path] of [
    ['POST', 'groups'],
    ['PUT', 'groups/:guid'],
    ['DELETE', 'groups/:guid'],
  ] as const) {
    const refused = () => call(method, path, { name: 'C' }, user('setting_edit_blueprints'), guid)
    expect(refused).toThrow('INSUFFICIENT_PERMISSIONS')
  }
  expect(records.all()).toHaveLength(1)
  expect(call('DELETE', 'groups/:guid', undefined, undefined, guid)).toEqual({})
  expect(records.all()).toEqual([])
})

test('a list asked for without a body holds every record', () => {
  const { call, records } = open()
  for (let i = 0; i < 25; i++) records.create({ name: String(i) })
  expect(call('GET', 'groups/search')).toHaveLength(25)
  expect(call('GET', 'groups/search', { limit: 3 })).toHaveLength(3)
  expect(call('POST', 'groups/search', {})).toHaveLength(20)
})

test('a hidden value can neither be read nor searched for', () => {
  const { call, records } = open({ show: (group) => ({ ...group, secret: '••••••' }) })
  const { guid } = records.create({ name: 'A', secret: 'hush' })._meta
  expect(call('POST', 'groups/search', { bool: { must: { prefix: { secret: 'h' } } } })).toEqual([])
  const written = call('PUT', 'groups/:guid', [{ type: 'set.field', key: 'name', value: 'B' }], undefined, guid)
  for (const answer of [written, call('GET', 'groups/:guid', undefined, undefined, guid)]) {
    expect(answer).toMatchObject({ name: 'B', secret: '••••••' })
  }
  expect(records.get(guid).secret).toBe('hush')
})

test('a taken name is refused, the own one is not', () => {
  const { call, records } = open({ put: 'whole', unique: { field: 'name', code: 'GROUP_EXISTS' } })
  const { guid } = records.create({ name: 'A' })._meta
  records.create({ name: 'B' })
  expect(() => call('POST', 'groups', { name: 'A' })).toThrow('GROUP_EXISTS')
  expect(() => call('PUT', 'groups/:guid', { name: 'B' }, undefined, guid)).toThrow('GROUP_EXISTS')
  expect(call('PUT', 'groups/:guid', { name: 'A', more: 1 }, undefined, guid)).toMatchObject({ more: 1 })
})
