import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createClusterRegistry, registerClusters } from './clusters'
import { openBridge, recordingLog, temporaryFolder } from '../lib/test-tools'

function registryOf(records: unknown[] = []) {
  const path = join(temporaryFolder(), 'clusters.json')
  writeFileSync(path, JSON.stringify(records))
  const clock = { now: 1000 }
  const registry = createClusterRegistry({ path, log: recordingLog(), now: () => clock.now })
  return { registry, clock, stored: (): unknown => JSON.parse(readFileSync(path, 'utf8')) }
}

test('only the known fields of a record pass, in either direction', () => {
  const { registry, stored } = registryOf([
    { host: 'a', lastSeen: '5', token: 'secret', color: 'red', name: ' A\u202E  b ' },
    { host: 'b', lastSeen: 7, color: ' #ABCDEF ' },
    { host: '' },
    null,
    ['c'],
  ])
  const b = { host: 'b', lastSeen: 7, color: '#abcdef' }
  const a = { host: 'a', lastSeen: 0, name: 'A b' }
  expect(registry.list()).toEqual([b, a])
  registry.forget('nobody')
  expect(stored()).toEqual([a, b])
})

test('remembering keeps the name, and the colour unless one is given', () => {
  const { registry, stored } = registryOf([
    { host: 'a', lastSeen: 1, color: '#111111', name: 'Old' },
    { host: 'b', lastSeen: 50 },
    { host: 'a', lastSeen: 2, name: 'Second' },
  ])
  registry.remember('a')
  expect(registry.list()).toEqual([
    { host: 'a', lastSeen: 1000, color: '#111111', name: 'Old' },
    { host: 'b', lastSeen: 50 },
  ])
  registry.remember('a', 20, '#222222')
  expect(registry.list()[1]).toEqual({ host: 'a', lastSeen: 20, color: '#222222', name: 'Old' })
  registry.remember('a', 20, '')
  expect(registry.list()[1]).toEqual({ host: 'a', lastSeen: 20, name: 'Old' })
  expect(stored()).toHaveLength(2)
})

test('colour and name change a known cluster and never add one, so no link gains trust by them', () => {
  const { registry } = registryOf([{ host: 'a', lastSeen: 1, name: 'Plant' }])
  expect([registry.setColor('b', '#123456'), registry.setName('b', 'B'), registry.knows('b')]).toEqual(
    Array(3).fill(false),
  )
  expect(registry.knows('A')).toBe(false)
  expect([registry.setName('a', ' Plant '), registry.setName('a', 'Plant 2')]).toEqual([false, true])
  expect([registry.setColor('a', '#ABCDEF'), registry.list()[0]!.color]).toEqual([true, '#abcdef'])
  expect(registry.setColor('a', ' #abcdef')).toBe(false)
  expect(registry.setColor('a', 'red')).toBe(true)
  expect(registry.list()).toEqual([{ host: 'a', lastSeen: 1, name: 'Plant 2' }])
})

test('an undone removal brings the whole cluster back; until then, and after the offer, nothing of it counts', () => {
  const whole = { host: 'a', lastSeen: 5, color: '#111111', name: 'Plant' }
  const { registry, clock } = registryOf([whole])
  registry.forget('a')
  expect([registry.knows('a'), registry.setName('a', 'B')]).toEqual([false, false])
  registry.remember('a', 5)
  expect(registry.list()).toEqual([whole])
  registry.forget('a')
  clock.now += 60_000
  registry.remember('a', 6)
  expect(registry.list()).toEqual([{ host: 'a', lastSeen: 6 }])
})

test('pages: ill-typed calls do nothing, and the menus hear only of real changes', async () => {
  const { registry } = registryOf()
  const { bridge, ask } = openBridge()
  const onChange = vi.fn()
  registerClusters(bridge, registry, onChange, (host) => host === 'b')
  await ask('rememberCluster', { host: 'a' }, 5, null)
  await ask('forgetCluster', null)
  await ask('updateClusterColor', 'a', '#123456')
  await ask('updateClusterName', 'a', 7)
  expect(onChange).not.toHaveBeenCalled()
  await ask('rememberCluster', 'a', 0, null)
  await ask('rememberCluster', 'b', 2000, '#123456')
  await ask('updateClusterName', 'a', 'A')
  expect(onChange).toHaveBeenCalledTimes(3)
  expect(await ask('listClusters')).toEqual([
    { host: 'b', lastSeen: 2000, color: '#123456' },
    { host: 'a', lastSeen: 1000, name: 'A' },
  ])
  // Another window is still signed in to b.
  for (const host of ['a', 'b']) await ask('forgetCluster', host)
  expect([registry.knows('a'), registry.knows('b')]).toEqual([false, true])
})
