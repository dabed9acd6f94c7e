// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setKnownClusterName, touchKnownCluster } from './session-registry'
import { SessionStore } from './session-store'

const store = (registry: object) => localStorage.setItem('active_sessions', JSON.stringify(registry))
const stored = () => JSON.parse(localStorage.getItem('active_sessions')!)

beforeEach(() => localStorage.clear())
afterEach(() => void delete globalThis.kelmDesktop)

test('a plain browser keeps its sessions in local storage', async () => {
  localStorage.setItem('active_sessions', '{"broken')
  expect(await SessionStore.list()).toEqual([])
  expect(await SessionStore.save({ host: '', username: '', token: 't' })).toBe(false)
  await SessionStore.save({ host: 'b', username: 'ines', token: 't', lastSeen: 5999 })
  await SessionStore.save({ host: 'a', username: '', token: '' })
  expect(await SessionStore.list()).toEqual([
    { host: 'a', username: '' },
    { host: 'b', username: 'ines' },
  ])
  expect(await SessionStore.get('b')).toEqual({ host: 'b', username: 'ines', token: 't' })
  expect(stored().b.last_connected_timestamp).toBe(5)
})

test('an entry stored under another name is found, renamed and removed by its own host', async () => {
  store({ old: { hostname: 'a', access_token: 't' }, b: { hostname: 'b' } })
  expect(await SessionStore.get('a')).toEqual({ host: 'a', username: '', token: 't' })
  expect(setKnownClusterName('a', ' Shop ')).toBe(true)
  expect(stored().old.cluster_name).toBe('Shop')
  await SessionStore.remove('a')
  expect(Object.keys(stored())).toEqual(['b'])
})

test('using a cluster stamps its entry and never makes one', () => {
  store({ a: { last_connected: 'long ago', cluster_color: '#ffffff' } })
  touchKnownCluster('other', 7000)
  touchKnownCluster('a', 7000, null)
  expect(stored()).toEqual({ a: { last_connected_timestamp: 7, cluster_color: '#ffffff' } })
  touchKnownCluster('a', 7000, 'none')
  expect(stored().a).not.toHaveProperty('cluster_color')
})

test('a full storage is reported', async () => {
  const setItem = () => {
    throw new Error('full')
  }
  vi.stubGlobal('localStorage', { getItem: () => null, setItem })
  const saved = await SessionStore.save({ host: 'a', username: '', token: 't' })
  vi.unstubAllGlobals()
  expect(saved).toBe(false)
})

test('the desktop keeps them in its vault, and forgets conversations only when told to', async () => {
  const vaultRemove = vi.fn(async () => true)
  const vaultStatus = async () => ({ available: true, backend: 'x', encrypted: 1 })
  globalThis.kelmDesktop = { vaultRemove, vaultStatus } as never
  await SessionStore.remove('a')
  await SessionStore.remove('a', true)
  expect(vaultRemove.mock.calls).toEqual([
    ['a', false],
    ['a', true],
  ])
  expect(await SessionStore.status()).toEqual({ available: true, backend: 'x', encrypted: null, backing: 'vault' })
})
