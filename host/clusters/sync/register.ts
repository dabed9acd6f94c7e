import { SYNC_IDLE } from '#libs/bridge'
import type { SyncStatus } from '#libs/records'
import type { Windows } from '#runtime/types'
import type { BlueprintCache } from '../cache/blueprint-cache'
import type { SessionFollower } from '../session-followers'
import type { Vault } from '../vault'
import { hostFromUrl } from '../../lib/request-host'
import type { HostBridge, Logger } from '../../lib/types'
import { createClusterClient } from './cluster-client'
import { createSyncEngine } from './sync-engine'
import type { SyncEngine } from './sync-engine'

const CAP_BYTES = 2 ** 30
/** Pauses between passes are counted from the end of a pass. */
export const SYNC_INTERVAL_MS = 15 * 60_000
export const SYNC_RETRY_MS = 60_000
/** The pause before looking again, when another pass was still running. */
export const SYNC_RECHECK_MS = 5000

interface Sync {
  host: string
  engine: SyncEngine
  timer?: NodeJS.Timeout
}

/** Syncs every cluster that a window came to, as long as its session lasts. A cluster's windows share one engine. */
export function registerSync({
  bridge,
  windows,
  cache,
  vault,
  fetch,
  log,
}: {
  bridge: HostBridge
  windows: Pick<Windows, 'all'>
  cache: BlueprintCache
  vault: Pick<Vault, 'get'>
  fetch: typeof globalThis.fetch
  log: Logger
}): Required<Pick<SessionFollower, 'saved' | 'removed'>> & { stop(): void } {
  const syncs = new Map<string, Sync>()
  /** Whether the sync still counts. One that was replaced must neither tell anything nor set a timer. */
  const isCurrent = (sync: Sync): boolean => syncs.get(sync.host) === sync

  function tell(host: string, status: SyncStatus): void {
    for (const { page } of windows.all()) {
      if (hostFromUrl(page.url()) === host) bridge.push(page, 'onSyncProgress', status)
    }
  }

  function syncOf(host: string): Sync | null {
    const known = syncs.get(host)
    const session = known ? null : vault.get(host)
    if (!session) return known ?? null
    const engine = createSyncEngine({
      host,
      cache,
      client: createClusterClient({ host, token: session.token, fetch, log }),
      currentUser: session.username || null,
      capBytes: CAP_BYTES,
      onProgress: (status) => isCurrent(sync) && tell(host, status),
      log,
    })
    const sync: Sync = { host, engine }
    syncs.set(host, sync)
    return sync
  }

  function runLater(sync: Sync, delay: number): void {
    if (!isCurrent(sync)) return
    clearTimeout(sync.timer)
    sync.timer = setTimeout(run, delay, sync)
  }

  /** Every way out sets the next timer: a chain that ends without a word would end the sync for good. */
  async function run(sync: Sync): Promise<void> {
    if (!isCurrent(sync)) return
    const { state } = sync.engine.status()
    if (state === 'running') return runLater(sync, SYNC_RECHECK_MS)
    // A new pass would drop the paused one.
    await settled(sync, state === 'paused' ? undefined : sync.engine.start())
  }

  async function settled(sync: Sync, pass?: Promise<void>): Promise<void> {
    await pass
    runLater(sync, sync.engine.status().state === 'error' ? SYNC_RETRY_MS : SYNC_INTERVAL_MS)
  }

  function drop(host: string): boolean {
    const sync = syncs.get(host)
    clearTimeout(sync?.timer)
    sync?.engine.stop()
    return syncs.delete(host)
  }

  bridge.handle('syncStart', (_, host) => {
    const sync = syncOf(host)
    if (sync) void run(sync)
    else log.warn('sync: no vault session for', host, '- not starting')
    return sync !== null
  })
  bridge.handle('syncPause', (_, host) => {
    syncs.get(host)?.engine.pause()
    return true
  })
  bridge.handle('syncResume', (_, host) => {
    const sync = syncs.get(host)
    if (sync?.engine.status().state === 'paused') void settled(sync, sync.engine.resume())
    return true
  })
  bridge.handle('syncStatus', (_, host) => syncs.get(host)?.engine.status() ?? { ...SYNC_IDLE, host })
  bridge.handle('syncPromote', (_, host, guid) => {
    if (typeof guid !== 'string') return false
    syncs.get(host)?.engine.promote(guid)
    return true
  })

  return {
    /** The new session goes on at once, if anybody wanted this cluster synced. */
    saved(host) {
      const sync = drop(host) ? syncOf(host) : null
      if (sync) void run(sync)
    },
    removed: (host) => void drop(host),
    stop: () => [...syncs.keys()].forEach(drop),
  }
}
