import type { DesktopRuntime, Page } from '#runtime/types'
import type { HostEventHub } from '../lib/events'
import { createJsonFile } from '../lib/json-file'
import { createLogger } from '../lib/logger'
import type { StudioTest } from '../lib/request-host'
import type { HostBridge } from '../lib/types'
import { createBlueprintCache } from './cache/blueprint-cache'
import { registerCache } from './cache/register'
import { createClusterProbe, registerClusterProbe } from './cluster-probe'
import { createClusterRegistry, registerClusters } from './clusters'
import { createHealthPoll, hostsOnScreen } from './health-poll'
import { registerHeldTokens } from './held-tokens'
import { areLeavers, createSessionFollowers } from './session-followers'
import type { SessionFollower } from './session-followers'
import { registerSync } from './sync/register'
import { createVault, registerVault } from './vault'

export type Clusters = ReturnType<typeof createClusters>

/** All that the host keeps of clusters and asks them: the registry, sessions, cached blueprints, sync and health. */
export function createClusters({
  runtime: { app, windows, secrets, net },
  bridge,
  events,
  dataFile,
  isStudioUrl,
  releaseWindow,
}: {
  runtime: Pick<DesktopRuntime, 'app' | 'windows' | 'secrets' | 'net'>
  bridge: HostBridge
  events: HostEventHub
  dataFile(name: string): string
  isStudioUrl: StudioTest
  /** The page's window has signed out of the cluster. Answers whether another window is still on it. */
  releaseWindow(host: string, page: Page): boolean
}) {
  const registry = createClusterRegistry({ path: dataFile('clusters.json'), log: createLogger('cluster-registry') })
  const vaultLog = createLogger('vault')
  const vault = createVault({ path: dataFile('sessions.json'), secrets, log: vaultLog })
  registerHeldTokens(bridge, vault)
  // One window can sign out beside the saved session of somebody else.
  const hasSession = (host: string): boolean => vault.list().some((saved) => saved.host === host.toLowerCase())
  registerClusters(
    bridge,
    registry,
    () => events.emit('clusters-changed'),
    (host, page) => releaseWindow(host, page) || hasSession(host),
  )

  /** The services that follow sessions. Parts that are built later add theirs. */
  const sessionFollowers: SessionFollower[] = []
  const kept = createJsonFile({
    path: dataFile('signed-out.json'),
    what: 'sign-outs',
    log: vaultLog,
    isValid: areLeavers,
  })
  const sessions = createSessionFollowers(sessionFollowers, { kept, hasSession })
  events.on('sign-in-begun', sessions.awaitUser)
  events.on('sign-in-left', sessions.awaitNobody)

  const cache = createBlueprintCache({ userDataPath: app.path('userData'), log: createLogger('cache') })
  void cache.clearKilledWrites()
  registerCache(bridge, cache, () => events.emit('blueprint-kept'))

  const sync = registerSync({ bridge, windows, cache, vault, fetch: net.fetch, log: createLogger('sync') })
  sessionFollowers.push(sync, {
    async saved(host) {
      const { username, user } = vault.userOf(host)
      if (await cache.claim(host, username, user || null)) events.emit('blueprint-kept')
    },
  })

  const probe = createClusterProbe({ fetch: net.fetch, log: createLogger('cluster-probe') })
  registerClusterProbe(bridge, probe)
  const health = createHealthPoll({
    // The tray shows every result; `onChange` doesn't hear of the first one.
    probe: (host) => probe(host).finally(() => events.emit('surfaces-outdated')),
    hosts: () => hostsOnScreen(windows, isStudioUrl),
    onChange({ host, ok }) {
      const body = ok ? 'Cluster is reachable again.' : 'Cluster became unreachable.'
      events.emit('notice', { type: 'health', host, title: host, body, count: 0, critical: false })
    },
    log: createLogger('health'),
  })

  return {
    registry,
    vault,
    sessions,
    sessionFollowers,
    cache,
    sync,
    health,
    /** To be called when the runtime is ready: before that it can't name the store of its encryption. */
    openVault() {
      vault.renew()
      registerVault(bridge, vault, sessions, vaultLog)
      vaultLog.info('status:', JSON.stringify(vault.status()))
    },
  }
}
