import type { SyncStatus } from '#libs/records'
import { expect, test } from 'vitest'
import { recordingLog, temporaryFolder } from '../../lib/test-tools'
import { createBlueprintCache } from '../cache/blueprint-cache'
import { ACTIONS_LIMIT, SyncFailure, TooMuch } from './cluster-client'
import type { BlockRow, SyncClient } from './cluster-client'
import { createSyncEngine } from './sync-engine'

const block = (updated: number | null, more: object = {}): BlockRow => ({
  type: 'web_page',
  _meta: { updated },
  ...more,
})

/** A cluster with these blueprints, and the engine that copies them to a real folder. */
function setUp(blocks: Record<string, BlockRow[]>, { capBytes = 1e9, currentUser = 'demo' as string | null } = {}) {
  const cluster = {
    blocks,
    /** When the document of a blueprint was last saved. */
    saved: {} as Record<string, number>,
    user: 'demo of a',
    asked: [] as string[],
    failing: {} as Record<string, SyncFailure>,
    /** Runs while the cluster answers, for changes that others make at that moment. */
    meanwhile: async (_request: string): Promise<void> => {},
  }
  const answer = async <T>(request: string, make: () => T): Promise<T> => {
    cluster.asked.push(request)
    const result = make()
    await cluster.meanwhile(request)
    const failure = cluster.failing[request] ?? cluster.failing.all
    if (failure) throw failure
    return result
  }
  const client: SyncClient = {
    listBlueprints: () =>
      answer('list', () =>
        Object.keys(cluster.blocks).map((guid) => ({ guid, title: `T ${guid}`, updated: cluster.saved[guid] ?? 1 })),
      ),
    actionsFor: (guid) => answer(guid, () => cluster.blocks[guid]!),
    actionsUpdatedSince: (seconds) =>
      answer(`since ${seconds}`, () =>
        Object.entries(cluster.blocks)
          .flatMap(([guid, rows]) => rows.map((row) => ({ ...row, blueprint_guid: guid })))
          .filter((row) => (row._meta?.updated as number) >= seconds)
          .slice(0, ACTIONS_LIMIT),
      ),
    manifest: () => answer('manifest', () => null),
    userGuid: async () => cluster.user,
  }
  const log = recordingLog()
  const cache = createBlueprintCache({ userDataPath: temporaryFolder(), log })
  const told: SyncStatus[] = []
  const newEngine = () =>
    createSyncEngine({ host: 'a', cache, client, currentUser, capBytes, onProgress: (x) => void told.push(x), log })
  const guids = async () => (await cache.list('a')).map(({ guid }) => guid).toSorted()
  return { cluster, cache, log, told, engine: newEngine(), newEngine, guids }
}

test('a first pass copies everything, later ones what has changed or is missing, also after a restart', async () => {
  const { cluster, cache, engine, newEngine, told } = setUp({
    x: [block(10), { _meta: { updated: 11 } }],
    y: [block(20)],
  })
  await engine.start()
  expect(await cache.get('a', 'x')).toEqual({
    guid: 'x',
    title: 'T x',
    category: 'page',
    updated: 10,
    actions: [block(10)],
  })
  expect(told.map(({ state, done, total }) => `${state} ${done}/${total}`)).toEqual([
    'running 1/2',
    'running 2/2',
    'idle 2/2',
  ])
  expect(await cache.getLastSync('a')).toBe(20)

  cluster.blocks = { x: [block(30)], y: [block(20)], timeless: [block(null)] }
  await cache.remove('a', 'y')
  cluster.asked = []
  await newEngine().start()
  expect(cluster.asked).toEqual(['list', 'manifest', 'since 20', 'x', 'y', 'timeless'])
  expect([(await cache.get('a', 'x'))?.updated, await cache.getLastSync('a')]).toEqual([30, 30])
})

test('copies of another cluster that had the address before are gone, and stay when the cluster can’t say', async () => {
  const { cluster, engine, newEngine, guids } = setUp({ x: [block(10)] })
  await engine.start()
  cluster.blocks = { y: [block(5)] }
  for (const [user, left] of [
    ['', ['x', 'y']],
    ['demo of b', ['y']],
  ] as const) {
    cluster.user = user
    await newEngine().start()
    expect(await guids()).toEqual(left)
  }
})

test('a change made while a pass runs is fetched by the next one', async () => {
  const { cluster, cache, engine } = setUp({ x: [block(10)], y: [block(10)] })
  cluster.meanwhile = async (request) => {
    if (request === 'x') cluster.blocks = { x: [block(15)], y: [block(16)] }
  }
  await engine.start()
  await engine.start()
  expect((await cache.get('a', 'x'))?.updated).toBe(15)
})

test.each([false, true])(
  'what was edited before its removal is fresh once it is back, restarted: %s',
  async (restarts) => {
    const { cluster, cache, engine, newEngine } = setUp({ gone: [block(10)], y: [block(10)] })
    await engine.start()
    cluster.blocks = { y: [block(30)] }
    await engine.start()
    cluster.blocks = { gone: [block(20)], y: [block(30)] }
    cluster.saved.gone = 40
    const next = restarts ? newEngine() : engine
    await next.start()
    expect((await cache.get('a', 'gone'))?.updated).toBe(20)
    cluster.asked = []
    await next.start()
    expect(cluster.asked).toEqual(['list', 'since 30', 'y'])
  },
)

test('a blueprint that fails costs the mark and none of the others', async () => {
  const { cluster, cache, engine, guids, log } = setUp({ x: [block(1)], y: [block(2)], z: [block(3)] })
  cluster.failing.y = new SyncFailure(500, 'broken')
  await engine.start()
  expect([engine.status().state, await guids(), await cache.getLastSync('a')]).toEqual(['idle', ['x', 'z'], 0])
  expect(log.lines).toContain('warn: sync: could not fetch actions for y on a - broken')
  cluster.failing = {}
  await engine.start()
  expect([await guids(), await cache.getLastSync('a')]).toEqual([['x', 'y', 'z'], 3])
})

test('a blueprint that is too large is left out until it changes, and costs neither the mark nor the others', async () => {
  const blocks = { v: [block(1)], w: [block(1)], x: [block(1)], y: [block(2)] }
  const { cluster, cache, engine, guids, log } = setUp(blocks)
  for (const guid of ['v', 'w', 'x']) cluster.failing[guid] = new TooMuch()
  await engine.start()
  expect([engine.status().state, await guids(), await cache.getLastSync('a')]).toEqual(['idle', ['y'], 2])
  expect(log.lines).toContain('warn: sync: could not fetch actions for x on a - the answer has more than 64 MB')
  cluster.asked = []
  await engine.start()
  expect(cluster.asked).toEqual(['list', 'since 2', 'y'])
  cluster.failing = {}
  cluster.blocks = { ...blocks, x: [block(3)] }
  await engine.start()
  expect(await guids()).toEqual(['x', 'y'])
})

test('a copy that could not be written is a failure, not a fresh copy', async () => {
  const { cache, engine } = setUp({ '../x': [block(5)], y: [block(6)] })
  await engine.start()
  expect([engine.status().state, await cache.getLastSync('a')]).toEqual(['idle', 0])
})

test.each([
  ['the list', 'list', 503, ['list']],
  ['the changes', 'since 1', 0, ['list', 'manifest', 'since 1']],
  ['every blueprint', 'all but the list', 403, ['list', 'manifest', 'since 1', '1', '2', '3', '4', '5']],
  ['a session that ended', 'all but the list', 401, ['list', 'manifest', 'since 1', '1']],
  ['a cluster that went away', 'all but the list', 0, ['list', 'manifest', 'since 1', '1', '2', '3']],
])('failing: %s', async (_, what, status, asked) => {
  const blocks = Object.fromEntries(['1', '2', '3', '4', '5'].map((guid) => [guid, [block(1)]]))
  const { cluster, engine, cache, told } = setUp(blocks)
  const failure = new SyncFailure(status, 'no')
  const failing = what === 'all but the list' ? Object.keys(blocks) : [what]
  for (const request of failing) cluster.failing[request] = failure
  await engine.start()
  expect(told.at(-1)).toMatchObject({ state: 'error', lastError: { status, message: 'no' } })
  expect([cluster.asked, await cache.getLastSync('a')]).toEqual([asked, 0])
  cluster.failing = {}
  await engine.start()
  expect(engine.status()).toMatchObject({ state: 'idle', done: 5, lastError: null })
})

test('a cut list of changes leaves the mark, and the next pass fetches everything', async () => {
  const many = (updated: number, count: number) => Array.from({ length: count }, () => block(updated))
  const { cluster, cache, engine, log } = setUp({ big: [block(5)], cut: [block(5)] })
  await engine.start()
  cluster.blocks = { big: many(9, ACTIONS_LIMIT), cut: [block(8)] }
  await engine.start()
  expect([(await cache.get('a', 'cut'))?.updated, await cache.getLastSync('a')]).toEqual([5, 5])
  await engine.start()
  expect([(await cache.get('a', 'cut'))?.updated, await cache.getLastSync('a')]).toEqual([8, 9])
  expect(log.lines.filter((line) => !line.startsWith('info'))).toEqual([])
})

test('changes too heavy to be read at once end no sync: the next pass fetches everything', async () => {
  const { cluster, cache, engine } = setUp({ x: [block(5)] })
  await engine.start()
  cluster.blocks = { x: [block(8)] }
  cluster.failing = { 'since 5': new TooMuch() }
  await engine.start()
  await engine.start()
  expect([(await cache.get('a', 'x'))?.updated, await cache.getLastSync('a')]).toEqual([8, 8])
})

test('a blueprint longer than an answer keeps the whole copy of a page', async () => {
  const rows = Array.from({ length: ACTIONS_LIMIT }, () => block(3))
  const { cache, engine } = setUp({ x: rows })
  const record = { guid: 'x', title: '', category: 'page', updated: 2, actions: [...rows, block(1)] }
  await cache.put('a', record)
  await engine.start()
  expect((await cache.get('a', 'x'))?.actions).toHaveLength(ACTIONS_LIMIT + 1)
})

test('what a page stores during the fetch is newer than the answer', async () => {
  const { cluster, cache, engine } = setUp({ x: [block(3)] })
  const typed = { guid: 'x', title: 'just typed', category: 'page', updated: 4, actions: [block(4)] }
  cluster.meanwhile = async (request) => void (request === 'x' && (await cache.put('a', typed)))
  await engine.start()
  expect(await cache.get('a', 'x')).toEqual(typed)
})

test('a stopped engine stores and tells nothing more, whatever it was doing', async () => {
  for (const at of ['list', 'x', 'y']) {
    const { cluster, cache, engine, told } = setUp({ x: [block(1)], y: [block(2)] })
    cluster.meanwhile = async (request) => void (request === at && engine.stop())
    await engine.start()
    await engine.start()
    expect([told.length, (await cache.list('a')).length, await cache.getLastSync('a')]).toEqual(
      at === 'y' ? [1, 1, 0] : [0, 0, 0],
    )
  }
})

test('a pause holds the pass, and what was opened meanwhile comes first when it goes on', async () => {
  const { cluster, engine, guids, told } = setUp({ x: [block(1)], y: [block(2)], z: [block(3)] })
  cluster.meanwhile = async (request) => void (request === 'x' && engine.pause())
  await engine.start()
  expect([engine.status().state, await guids()]).toEqual(['paused', ['x']])
  engine.promote('z')
  await engine.resume()
  expect(cluster.asked.slice(-3)).toEqual(['x', 'z', 'y'])
  expect(told.map(({ state, done }) => `${state} ${done}`)).toEqual([
    'running 1',
    'paused 1',
    'running 1',
    'running 2',
    'running 3',
    'idle 3',
  ])
})

test('what had to go for lack of room is not fetched again and again', async () => {
  const blocks = { x: [block(1)], open: [block(1)], y: [block(9)] }
  const { cluster, cache, engine, guids } = setUp(blocks, { capBytes: 250 })
  engine.promote('open')
  await cache.touch('a', 'y')
  await engine.start()
  expect(await guids()).toEqual(['open', 'y'])
  cluster.asked = []
  await engine.start()
  expect(cluster.asked).toEqual(['list', 'since 9', 'y'])
})

test('a cluster that is only busy is asked for its manifest three times, and a missing user named once', async () => {
  const { cluster, engine, log } = setUp({ x: [block(1)] }, { currentUser: null })
  for (const status of [503, 0, 429, 200]) {
    cluster.failing.manifest = new SyncFailure(status, 'busy')
    await engine.start()
  }
  expect(cluster.asked.filter((request) => request === 'manifest')).toHaveLength(3)
  expect(log.lines).toEqual([
    'warn: sync: no signed-in user — tier 1 (recently edited by you) will not apply, syncing ungrouped',
    'info: sync: manifest probe on a got no definitive answer (busy) — will retry (attempt 1 of 3)',
    'info: sync: manifest probe on a got no definitive answer (busy) — will retry (attempt 2 of 3)',
    'info: sync: no usable blueprint manifest on a (rejected: busy) — deletion detection stays off',
  ])
})
