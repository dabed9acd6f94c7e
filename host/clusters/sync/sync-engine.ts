import { maxUpdated, toCacheRecord } from '#libs/blueprint-cache-policy'
import { SYNC_IDLE } from '#libs/bridge'
import type { SyncError, SyncStatus } from '#libs/records'
import { messageOf } from '#libs/values'
import type { BlueprintCache } from '../cache/blueprint-cache'
import type { Logger } from '../../lib/types'
import { ACTIONS_LIMIT, SyncFailure, TooMuch } from './cluster-client'
import type { BlueprintListing, SyncClient } from './cluster-client'
import { selectForEviction } from './eviction'
import { probeManifest } from './manifest'
import { buildQueue, newestOf, promote } from './tier-queue'
import type { QueueEntry } from './tier-queue'

const MAX_MANIFEST_PROBE_ATTEMPTS = 3
/** After so many blueprints in a row without an answer, the pass gives up. */
const MAX_SILENCE = 3

interface Pass {
  /** The blueprints that are still to be fetched. */
  queue: QueueEntry[]
  listed: Map<string, BlueprintListing>
  /** The time of the newest change when the pass began. The next pass asks for later ones. */
  newest: number
  /** The list of changes may have been cut. */
  wasCut: boolean
  fetched: number
  /** The latest failure of this pass. */
  failure: SyncError | null
  /** Blueprints in a row for which nothing came. */
  silence: number
}

type SyncCache = Pick<
  BlueprintCache,
  'entries' | 'get' | 'claim' | 'getLastSync' | 'list' | 'put' | 'refreshMeta' | 'remove' | 'setLastSync' | 'stampOf'
>

export type SyncEngine = ReturnType<typeof createSyncEngine>

/**
 * Keeps the copies of one cluster's blueprints fresh, in passes, for one session. It only ever removes a copy to make
 * room: that the cluster no longer lists a blueprint proves nothing.
 */
export function createSyncEngine({
  host,
  cache,
  client,
  currentUser,
  capBytes,
  onProgress,
  log,
}: {
  host: string
  cache: SyncCache
  client: SyncClient
  currentUser: string | null
  capBytes: number
  onProgress(status: SyncStatus): void
  log: Logger
}) {
  let status = SYNC_IDLE
  /** The pass that is running or paused. */
  let pass: Pass | null = null
  let pauseRequested = false
  let stopped = false
  /** The blueprint that the operator has open. */
  let openGuid: string | null = null
  /** The time up to which the copies hold every change, in seconds. 0: not known, so a pass fetches everything. */
  let mark: number | null = null
  /** The blueprints that the cluster had when the last complete pass began. */
  let listedBefore: Pass['listed'] | null = null
  /** Blueprints that are fetched only once they change: their copy made room for others, or they are too large. */
  const leftOut = new Set<string>()
  let userGuid: string | null = null
  let warnedNoUser = false
  let manifestAttempts = 0

  const report = (change: Partial<SyncStatus>): void => {
    status = { ...status, ...change }
    if (!stopped) onProgress(status)
  }
  const openGuids = (): string[] => (openGuid === null ? [] : [openGuid])

  async function askForManifest(): Promise<void> {
    if (manifestAttempts >= MAX_MANIFEST_PROBE_ATTEMPTS) return
    const probe = await probeManifest(client)
    manifestAttempts++
    if (probe.available) manifestAttempts = MAX_MANIFEST_PROBE_ATTEMPTS
    else if (probe.reason === 'rejected' && isPassing(probe.status) && manifestAttempts < MAX_MANIFEST_PROBE_ATTEMPTS) {
      const attempt = ['(attempt', manifestAttempts, 'of', `${MAX_MANIFEST_PROBE_ATTEMPTS})`]
      log.info('sync: manifest probe on', host, `got no definitive answer (${probe.detail}) — will retry`, ...attempt)
    } else {
      manifestAttempts = MAX_MANIFEST_PROBE_ATTEMPTS
      const why = `(${probe.reason}: ${probe.detail})`
      log.info('sync: no usable blueprint manifest on', host, why, '— deletion detection stays off')
    }
  }

  async function plan(): Promise<Pass> {
    const blueprints = await client.listBlueprints().catch(logged('sync: could not list blueprints on'))
    await askForManifest()
    if (currentUser) await cache.claim(host, currentUser, (userGuid ??= await client.userGuid().catch(() => null)))
    mark ??= await cache.getLastSync(host)
    // A first pass asks for changes too: those made while it runs may be older than the newest block that it meets.
    const since = mark || newestOf(blueprints)
    const changes = await client.actionsUpdatedSince(since).catch((error: unknown) => {
      // The list of changes would be as long the next time.
      if (error instanceof TooMuch) return null
      return logged('sync: could not fetch the delta for')(error)
    })
    const changed = new Set(changes?.map((block) => block.blueprint_guid))
    const kept = new Set(mark > 0 ? (await cache.list(host)).map(({ guid }) => guid) : [])
    const listed = new Map(blueprints.map((listing) => [listing.guid, listing]))
    // The blocks of a removed blueprint are in no list of changes: one that came back may hold older ones.
    const isRewritten = (guid: string): boolean => {
      const { updated = 0 } = listed.get(guid)!
      const before = listedBefore?.get(guid)
      return listedBefore ? !before || (before.updated ?? 0) !== updated : updated >= since
    }
    const isWanted = ({ guid }: QueueEntry): boolean =>
      changed.has(guid) || (!leftOut.has(guid) && (!kept.has(guid) || isRewritten(guid)))

    const all = buildQueue({ blueprints, currentUser, openGuids: openGuids() })
    return {
      queue: mark > 0 ? all.filter(isWanted) : all,
      listed,
      newest: Math.max(since, maxUpdated(changes)),
      wasCut: mark > 0 && (changes === null || changes.length >= ACTIONS_LIMIT),
      fetched: 0,
      failure: null,
      silence: 0,
    }
  }

  const logged =
    (what: string) =>
    (error: unknown): never => {
      log.error(what, host, '-', messageOf(error))
      throw error
    }

  async function store(listing: BlueprintListing): Promise<void> {
    const { guid } = listing
    const before = await cache.stampOf(host, guid)
    const rows = await client.actionsFor(guid)
    const actions = rows.filter((block) => block.type)
    const holdsLess = rows.length >= ACTIONS_LIMIT && actions.length < countOf(await cache.get(host, guid))
    // The session may have ended, and the next user of this device may not see the blueprint.
    if (stopped || holdsLess) return
    // A page may have stored a newer copy meanwhile, which `over` keeps.
    const isStored = await cache.put(host, toCacheRecord(listing, actions), { skipMeta: true, over: before })
    if (!isStored) throw new Error('the copy could not be written')
  }

  async function fetchNext(current: Pass): Promise<void> {
    const { guid } = current.queue.shift()!
    try {
      await store(current.listed.get(guid)!)
      current.fetched++
      current.silence = 0
    } catch (error) {
      log.warn('sync: could not fetch actions for', guid, 'on', host, '-', messageOf(error))
      if (error instanceof TooMuch) return void leftOut.add(guid)
      current.failure = toSyncError(error)
      current.silence = current.failure.status === 0 ? current.silence + 1 : 0
    }
  }

  async function drive(current: Pass): Promise<void> {
    while (current.queue.length > 0 && !isHopeless(current)) {
      if (stopped) return
      if (pauseRequested) {
        pauseRequested = false
        return report({ state: 'paused' })
      }
      await fetchNext(current)
      report({ done: status.done + 1 })
      // The host answers its windows between two blueprints.
      await new Promise((resolve) => setTimeout(resolve))
    }
    if (stopped) return
    pass = null
    await finish(current)
    const { failure, fetched } = current
    report(
      failure && (fetched === 0 || isHopeless(current)) ? { state: 'error', lastError: failure } : { state: 'idle' },
    )
  }

  async function finish({ listed, newest, wasCut, fetched, failure }: Pass): Promise<void> {
    if (!failure) listedBefore = listed
    try {
      if (!failure && !wasCut && newest > mark!) await cache.setLastSync(host, (mark = newest))
      else if (fetched > 0) await cache.refreshMeta(host)
    } catch (error) {
      log.warn('sync: could not count the copies of', host, '-', messageOf(error))
    }
    // The changes that were cut off would be cut off again: the next pass fetches everything.
    if (wasCut) mark = 0
    try {
      const entries = await cache.entries(host)
      for (const guid of selectForEviction({ entries, capBytes, protectedGuids: openGuids() })) {
        await cache.remove(host, guid)
        leftOut.add(guid)
      }
    } catch (error) {
      log.warn('sync: eviction failed for', host, '-', messageOf(error))
    }
  }

  /** Runs a task. Whatever goes wrong in it, the engine doesn't stay "running" with nothing behind that. */
  async function run(task: () => Promise<void>): Promise<void> {
    try {
      await task()
    } catch (error) {
      pass = null
      report({ state: 'error', lastError: toSyncError(error) })
    }
  }

  return {
    /** Runs one pass. Settles when it is over, has failed, or is paused. */
    async start(): Promise<void> {
      if (stopped || status.state === 'running') return
      status = { state: 'running', done: 0, total: 0, host, lastError: null }
      pauseRequested = false
      pass = null
      if (!currentUser && !warnedNoUser) {
        warnedNoUser = true
        log.warn('sync: no signed-in user — tier 1 (recently edited by you) will not apply, syncing ungrouped')
      }
      await run(async () => {
        pass = await plan()
        status = { ...status, total: pass.queue.length }
        await drive(pass)
      })
    },
    /** Pauses before the next blueprint. */
    pause(): void {
      pauseRequested = status.state === 'running'
    },
    async resume(): Promise<void> {
      const paused = pass
      if (stopped || status.state !== 'paused' || !paused) return
      report({ state: 'running' })
      await run(() => drive(paused))
    },
    /** Stops for good, at once: what is under way is neither stored nor told. */
    stop(): void {
      stopped = true
    },
    status: () => status,
    /** The operator has opened the blueprint: it comes next, and its copy stays. */
    promote(guid: string): void {
      openGuid = guid
      if (pass) pass.queue = promote(pass.queue, guid)
    },
  }
}

/** Whether every other blueprint would fail as well: the session is refused, or the cluster is gone. */
const isHopeless = ({ failure, silence }: Pass): boolean => failure?.status === 401 || silence >= MAX_SILENCE

/** Whether another attempt may get another answer. */
const isPassing = (status: number): boolean => status === 0 || status === 429 || status >= 500

const toSyncError = (error: unknown): SyncError => ({
  status: error instanceof SyncFailure ? error.status : 0,
  message: messageOf(error),
})

const countOf = (record: { actions?: unknown } | null): number =>
  Array.isArray(record?.actions) ? record.actions.length : 0
