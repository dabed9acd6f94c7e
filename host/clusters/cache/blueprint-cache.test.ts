import { existsSync, mkdirSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import * as disk from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { openBridge, recordingLog, temporaryFolder } from '../../lib/test-tools'
import { createBlueprintCache } from './blueprint-cache'
import type { CacheFiles } from './blueprint-cache'
import { cacheDirFor, flowPathFor } from './cache-paths'
import { registerCache } from './register'

function cacheOf(files: Partial<CacheFiles> = {}) {
  const userDataPath = temporaryFolder()
  const log = recordingLog()
  let clock = 1000
  const cache = createBlueprintCache({ userDataPath, log, now: () => clock++, files: { ...disk, ...files } })
  const pathOf = (name: string): string => join(userDataPath, 'clusters/a/cache', name)
  return {
    cache,
    log,
    userDataPath,
    pathOf,
    stored: (name: string): unknown => JSON.parse(readFileSync(pathOf(name), 'utf8')),
    place(name: string, text: string) {
      mkdirSync(dirname(pathOf(name)), { recursive: true })
      writeFileSync(pathOf(name), text)
    },
  }
}

const flow = (guid: string) => ({
  guid,
  title: `T ${guid}`,
  category: 'page',
  updated: 5,
  actions: [{ type: 'web_page' }],
})

test('a host or guid is one plain name or nothing', () => {
  const guid = (name: unknown) => flowPathFor('/c', name)
  expect(cacheDirFor('/u', 'A-b.Example')).toBe('/u/clusters/a-b.example/cache')
  expect([guid('A_b.1'), guid('x')]).toEqual(['/c/flows/A_b.1.json', '/c/flows/x.json'])
  const texts = ['', '.', '..', '../x', 'a/b', 'a\\b', 'a:b', 'a b', 'a\0', '.a', 'a.', '-a', '%2e%2e', 'a\n']
  for (const name of [...texts, null, ['a']]) {
    expect([cacheDirFor('/u', name), guid(name)], JSON.stringify(name)).toEqual([null, null])
  }
  expect([cacheDirFor('/u', 'a_b'), guid('_a'), guid('a_')]).toEqual([null, null, null])
})

test('keeps exactly the five fields, for the owner alone, and one folder for every spelling of a host', async () => {
  const { cache, pathOf, stored, log } = cacheOf()
  expect(await cache.put('A', { ...flow('G1'), _meta: { x: 1 }, more: 2 })).toBe(true)
  expect(JSON.stringify(stored('flows/G1.json'))).toBe(JSON.stringify(flow('G1')))
  expect(statSync(pathOf('flows/G1.json')).mode & 0o777).toBe(0o600)
  expect(await cache.get('a', 'G1')).toEqual(flow('G1'))
  expect(await cache.list('a')).toEqual([{ guid: 'G1', title: 'T G1', category: 'page', updated: 5 }])
  expect(log.lines).toEqual([])
})

test('what one user could read and opened is gone when another one comes, and stays for the same', async () => {
  const { cache } = cacheOf()
  // A cache of an older version names nobody.
  await cache.put('a', flow('G1'))
  await cache.touch('a', 'G1')
  expect([await cache.claim('a', 'robin'), await cache.claim('a', 'robin')]).toEqual([false, false])
  expect(await cache.entries('a')).toMatchObject([{ guid: 'G1', lastOpened: 1000 }])
  // The sync and the sign-in ask at once.
  expect(await Promise.all([cache.claim('a', 'ines'), cache.claim('a', 'ines')])).toEqual([true, false])
  expect(await cache.entries('a')).toEqual([])
  await cache.put('a', flow('G1'))
  expect(await cache.entries('a')).toMatchObject([{ lastOpened: 0 }])
})

const SECRETS = ['access_token', 'token', 'password', 'secret']

test.each(SECRETS)('a record with a field %s never reaches the disk', async (field) => {
  const { cache, log, userDataPath } = cacheOf()
  expect(await cache.put('a', { ...flow('g'), [field]: undefined })).toBe(false)
  expect(log.lines).toEqual([`error: refusing to cache a flow carrying a ${field} field`])
  expect(readdirSync(userDataPath)).toEqual([])
})

test('nothing outside the folder can be named, whatever the operation', async () => {
  const { cache, userDataPath, log } = cacheOf()
  for (const host of ['..', '../..', 'a/../b', '']) {
    expect([
      await cache.put(host, flow('g')),
      await cache.get(host, 'g'),
      await cache.list(host),
      await cache.remove(host, 'g'),
      await cache.purge(host),
      await cache.stats(host),
      await cache.touch(host, 'g'),
      await cache.entries(host),
      await cache.getLastSync(host),
      await cache.setLastSync(host, 1),
      await cache.refreshMeta(host),
    ]).toEqual([false, null, [], false, false, { count: 0, bytes: 0 }, false, [], 0, false, true])
  }
  expect(await cache.put('a', flow('../../x'))).toBe(false)
  expect(await cache.get('a', '../meta')).toBeNull()
  expect(await cache.remove('a', '..')).toBe(false)
  expect([readdirSync(userDataPath), log.lines]).toEqual([[], []])
})

test('the mark of the last sync survives writes and removals, also when they overlap', async () => {
  const { cache, stored } = cacheOf()
  const puts = ['1', '2', '3'].map((guid) => cache.put('a', flow(guid)))
  await Promise.all([...puts, cache.setLastSync('A', 77), cache.refreshMeta('a')])
  const { lastSyncAt } = stored('meta.json') as { lastSyncAt: number }
  expect(lastSyncAt).toBeGreaterThan(0)
  await cache.remove('a', '2')
  expect(JSON.stringify(stored('meta.json'))).toBe(JSON.stringify({ lastSync: 77, count: 2, lastSyncAt }))
  await cache.put('a', flow('4'), { skipMeta: true })
  expect(stored('meta.json')).toMatchObject({ count: 2 })
  await cache.refreshMeta('a')
  expect(stored('meta.json')).toEqual({ lastSync: 77, count: 3, lastSyncAt })
})

test('a failed write fails its own caller and holds up nobody', async () => {
  let full = true
  const { cache, log, pathOf, stored } = cacheOf({
    writeFile: async (...args: Parameters<typeof disk.writeFile>) => {
      await disk.writeFile(...args)
      if (full) throw new Error('no space left')
    },
  })
  const failing = [cache.put('a', flow('1')), cache.setLastSync('a', 1), cache.touch('a', '1')]
  expect(await Promise.all(failing)).toEqual([false, false, false])
  await expect(cache.refreshMeta('a')).rejects.toThrow('no space left')
  expect(log.lines.toSorted()).toEqual([
    'error: could not cache blueprint 1 no space left',
    'warn: could not record open time: no space left',
    'warn: could not write lastSync: no space left',
  ])
  expect([readdirSync(pathOf('')), readdirSync(pathOf('flows'))]).toEqual([['flows'], []])
  full = false
  expect(await cache.put('a', flow('1'))).toBe(true)
  expect(stored('meta.json')).toMatchObject({ count: 1 })
})

test('of two copies at the same time the later one stays, however long the first takes', async () => {
  let isFirst = true
  const { cache } = cacheOf({
    writeFile: async (...args: Parameters<typeof disk.writeFile>) => {
      if (isFirst) await new Promise((resolve) => setTimeout(resolve, 30, (isFirst = false)))
      return disk.writeFile(...args)
    },
  })
  const before = await cache.stampOf('a', '1')
  const titles = ['older', 'newer']
  await Promise.all(titles.map((title) => cache.put('a', { ...flow('1'), title }, { skipMeta: true })))
  expect(await cache.put('a', { ...flow('1'), title: 'asked for before both' }, { over: before })).toBe(true)
  expect((await cache.get('a', '1'))?.title).toBe('newer')
})

test('a damaged file costs one blueprint, never the cluster', async () => {
  const { cache, log, place, stored } = cacheOf()
  place('flows/bad.json', '{"guid":"bad"')
  place('flows/half.json.tmp.1.2', '{}')
  place('meta.json', '{"lastSync":-5}')
  place('opened.json', '["good"]')
  expect(await cache.getLastSync('a')).toBe(0)
  await cache.put('a', flow('good'))
  expect(stored('meta.json')).toEqual({ lastSync: 0, count: 2, lastSyncAt: 0 })
  expect((await cache.list('a')).map((entry) => entry.guid)).toEqual(['good'])
  expect(log.lines).toEqual([expect.stringMatching(/^warn: cache file is not valid JSON, ignoring: .*bad\.json/)])
  expect(await cache.get('a', 'bad')).toBeNull()
  expect((await cache.entries('a')).toSorted((x, y) => x.bytes - y.bytes)).toEqual([
    { guid: 'bad', bytes: 13, lastOpened: 0 },
    { guid: 'good', bytes: JSON.stringify(flow('good')).length, lastOpened: 0 },
  ])
  expect(await cache.stats('a')).toEqual({ count: 2, bytes: 13 + JSON.stringify(flow('good')).length })
})

test('what killed writes left behind goes, and nothing else', async () => {
  const { cache, place, pathOf } = cacheOf()
  const running = `flows/1.json.tmp.${process.pid}.${Date.now() + 3}`
  for (const name of ['flows/1.json', `flows/1.json.tmp.${process.pid}.2`, running, 'meta.json', 'meta.json.tmp.1.3'])
    place(name, '')
  await cache.clearKilledWrites()
  expect(readdirSync(pathOf(''), { recursive: true }).toSorted()).toEqual([
    'flows',
    'flows/1.json',
    running,
    'meta.json',
  ])
})

test('open times: overlapping ones are all kept, and a page can not send one astray', async () => {
  const { cache, stored, pathOf } = cacheOf()
  await cache.put('a', flow('1'))
  const opened = ['1', '2', '__proto__', '../x']
  expect(await Promise.all(opened.map((guid) => cache.touch('a', guid)))).toEqual([true, true, true, true])
  expect(Object.keys(stored('opened.json') as object).toSorted()).toEqual(opened.toSorted())
  expect(await cache.entries('a')).toMatchObject([{ guid: '1', lastOpened: 1000 }])
  expect([await cache.purge('a'), await cache.purge('a'), existsSync(pathOf(''))]).toEqual([true, true, false])
})

test('a list reads only what changed since the last one', async () => {
  const reads: string[] = []
  const { cache } = cacheOf({
    readFile: ((path: string) => {
      if (path.includes('flows')) reads.push(path.replace(/.*flows./, ''))
      return disk.readFile(path, 'utf8')
    }) as typeof disk.readFile,
  })
  for (const guid of ['1', '2', '3']) await cache.put('a', flow(guid))
  await cache.list('a')
  await cache.put('a', { ...flow('2'), title: 'T 9' })
  await cache.remove('a', '3')
  reads.length = 0
  expect((await cache.list('a')).map((entry) => entry.title).toSorted()).toEqual(['T 1', 'T 9'])
  expect(reads).toEqual(['2.json'])
})

test('thousands of blueprints are read without running out of file handles', async () => {
  let open = 0
  let most = 0
  const { cache, place } = cacheOf({
    readFile: (async (path: string) => {
      most = Math.max(most, ++open)
      const text = await disk.readFile(path, 'utf8')
      open--
      return text
    }) as typeof disk.readFile,
  })
  for (let i = 0; i < 200; i++) place(`flows/${i}.json`, JSON.stringify(flow(`${i}`)))
  expect(await cache.list('a')).toHaveLength(200)
  expect(most).toBeGreaterThan(1)
  expect(most).toBeLessThan(100)
})

test('pages: a copy that comes in pieces replaces the older one when it is whole', async () => {
  const { cache, stored } = cacheOf()
  const { bridge, ask } = openBridge()
  const told: unknown[] = []
  registerCache(bridge, cache, () => told.push(stored('flows/1.json')))
  await cache.put('a', flow('1'))
  const newer = { ...flow('1'), title: 'newer' }
  const text = JSON.stringify(newer)
  const send = (index: number, isLast = false) =>
    ask('cachePutPiece', 'a', '1', index, text.slice(index * 40, isLast ? undefined : index * 40 + 40), isLast)
  expect([await send(0), await send(1), await send(3)]).toEqual([true, true, false])
  // A copy that is sent from its beginning again drops the pieces that came before.
  expect([await send(0), told, await cache.get('a', '1')]).toEqual([true, [], flow('1')])
  expect([await send(1, true), told]).toEqual([true, [newer]])
  expect(await send(2, true)).toBe(false)
})

test('pages: malformed calls get the answer of an empty cache', async () => {
  const { cache, log, userDataPath } = cacheOf()
  const { bridge, ask } = openBridge()
  registerCache(bridge, cache, () => {})
  for (const record of [null, 'text', [flow('g')], {}]) expect(await ask('cachePut', 'a', record)).toBe(false)
  expect([
    await ask('cacheGet', 'a', { toString: 1 }),
    await ask('cacheTouch', 'a', 7),
    await ask('cacheList', null),
    await ask('cacheStats', undefined),
    await ask('cachePurge', ['a']),
  ]).toEqual([null, false, [], { count: 0, bytes: 0 }, false])
  expect([readdirSync(userDataPath), log.lines]).toEqual([[], []])
})
