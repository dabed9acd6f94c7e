import type { SyncStatus } from '#libs/records'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFakeRuntime } from '../../lib/runtime-fake'
import { openBridge, recordingLog, temporaryFolder } from '../../lib/test-tools'
import { createBlueprintCache } from '../cache/blueprint-cache'
import { registerSync, SYNC_INTERVAL_MS, SYNC_RECHECK_MS, SYNC_RETRY_MS } from './register'

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

function setUp() {
  const { bridge, ask } = openBridge()
  const { runtime } = createFakeRuntime()
  const told: string[] = []
  bridge.push = (page, _, ...[status]) => told.push(`${page.url()} ${(status as unknown as SyncStatus).state}`) > 0
  const tokens: Record<string, string> = { a: '1' }
  const cluster = {
    isUp: true,
    /** The token of each listing: one for each pass. */
    passes: [] as string[],
    /** Answers wait for this. */
    gate: Promise.resolve(),
  }
  const fetch = async (url: string, { headers }: { headers: Record<string, string> }) => {
    if (url.endsWith('/blueprints/search')) cluster.passes.push(headers['x-authtoken']!)
    await cluster.gate
    if (!cluster.isUp) throw new Error('away')
    return new Response('{"results":[]}')
  }
  const log = recordingLog()
  const sync = registerSync({
    bridge,
    windows: runtime.windows,
    cache: createBlueprintCache({ userDataPath: temporaryFolder(), log }),
    vault: { get: (host) => (tokens[host] ? { host, username: 'demo', token: tokens[host] } : null) },
    fetch: fetch as unknown as typeof globalThis.fetch,
    log,
  })
  const stateOf = async (host = 'a') => ((await ask('syncStatus', host)) as SyncStatus).state
  const settled = (state = 'idle') => vi.waitFor(async () => expect(await stateOf()).toBe(state))
  const openWindow = (url: string) => runtime.windows.create({}).page.load(url)
  /** The answer to `hold` lets the cluster answer again. */
  const hold = () => {
    let release = () => {}
    cluster.gate = new Promise((resolve) => (release = resolve))
    return release
  }
  return { ask, sync, cluster, tokens, told, stateOf, settled, openWindow, hold, log }
}

test('passes follow one another; a cluster that was away is asked sooner', async () => {
  const { ask, cluster, settled } = setUp()
  cluster.isUp = false
  expect(await ask('syncStart', 'a')).toBe(true)
  await settled('error')
  cluster.isUp = true
  await vi.advanceTimersByTimeAsync(SYNC_RETRY_MS)
  await settled()
  expect(cluster.passes).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(SYNC_INTERVAL_MS - 1000)
  expect(cluster.passes).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(1000)
  expect(cluster.passes).toHaveLength(3)
})

test('windows of a cluster share one engine, and only they hear of it', async () => {
  const { ask, cluster, settled, openWindow, told, hold } = setUp()
  for (const url of ['kelm-studio://app/A/home', 'kelm-studio://app/b/home', 'about:blank']) await openWindow(url)
  const release = hold()
  await ask('syncStart', 'a')
  await ask('syncStart', 'a')
  await vi.advanceTimersByTimeAsync(SYNC_RECHECK_MS * 3)
  release()
  await settled()
  expect([cluster.passes, told]).toEqual([['1'], ['kelm-studio://app/A/home idle']])
})

test('a new session takes over at once, and the old one has no say any more', async () => {
  const { ask, sync, cluster, tokens, settled, hold, told, openWindow } = setUp()
  await openWindow('kelm-studio://app/a/home')
  sync.saved('a')
  expect(cluster.passes).toEqual([])
  const release = hold()
  await ask('syncStart', 'a')
  tokens.a = '2'
  sync.saved('a')
  release()
  await settled()
  await vi.advanceTimersByTimeAsync(SYNC_INTERVAL_MS)
  await settled()
  expect([cluster.passes, told.length]).toEqual([['1', '2', '2'], 2])
})

test('without a session nothing runs, tells or waits', async () => {
  const { ask, sync, cluster, tokens, stateOf, hold, told, openWindow, log } = setUp()
  await openWindow('kelm-studio://app/a/home')
  const release = hold()
  await ask('syncStart', 'a')
  delete tokens.a
  sync.removed('a')
  release()
  expect(await ask('syncStart', 'a')).toBe(false)
  expect(log.lines).toContain('warn: sync: no vault session for a - not starting')
  await vi.advanceTimersByTimeAsync(SYNC_INTERVAL_MS)
  expect([await stateOf(), cluster.passes.length, told, vi.getTimerCount()]).toEqual(['idle', 1, [], 0])
  expect([await ask('syncPromote', 'a', 7), await ask('syncPromote', 'a', 'g')]).toEqual([false, true])
})
