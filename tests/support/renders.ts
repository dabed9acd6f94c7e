import { join } from 'node:path'
import { createCanvasChannel } from '../../host/agents/pictures/canvas-channel'
import { createHiddenWindows } from '../../host/agents/pictures/hidden-window'
import { createOffscreenRender } from '../../host/agents/pictures/offscreen-render'
import { createClusters } from '../../host/clusters'
import { grantFor } from '../../host/clusters/cluster-grants'
import { createAppScheme } from '../../host/desktop/windows/app-scheme'
import { createHostBridge } from '../../host/lib/bridge'
import { createLogger } from '../../host/lib/logger'
import { APP_ORIGIN, isAppSchemeUrl } from '../../host/lib/request-host'
import { toCacheRecord } from '../../libs/blueprint-cache-policy'
import { createEvents } from '../../libs/events'
import { startRuntime } from '../../runtime/testing'
import { endLater, type startCluster } from './studio'

/** Pictures of blueprints that lie in the cache, by the host's own parts and without an operator's window. */
export async function startRenders(cluster: Awaited<ReturnType<typeof startCluster>>) {
  const { host } = cluster
  const { runtime, dataDir, stop } = await startRuntime()
  endLater(stop)
  const bridge = createHostBridge({
    bridge: runtime.bridge,
    isStudioUrl: isAppSchemeUrl,
    recordOf: () => ({ kind: 'studio', cluster: null }),
    logger: createLogger,
  })
  const events = createEvents<never>(console.error)
  const dataFile = (name: string) => join(dataDir, name)
  const { cache, vault, openVault, sync } = createClusters({
    runtime,
    bridge,
    events,
    dataFile,
    isStudioUrl: isAppSchemeUrl,
    releaseWindow: () => false,
  })
  endLater(sync.stop)
  openVault()
  runtime.net.grants((url) => grantFor(url))
  runtime.net.serve(createAppScheme(join(import.meta.dirname, '../../dist')))
  vault.save({ host, username: 'demo', token: await cluster.token() })

  const { render } = createOffscreenRender({
    createHiddenWindow: createHiddenWindows({ windows: runtime.windows, addressOf: (route) => APP_ORIGIN + route }),
    cache,
    canvas: createCanvasChannel(bridge),
  })
  return {
    runtime,
    /** Puts the blueprint into the cache and answers its guid. */
    async keep(title: string): Promise<string> {
      const guid = await cluster.guidOf(title)
      const body = { limit: -1, term: { blueprint_guid: guid } }
      await cache.put(host, toCacheRecord({ guid, title }, await cluster.asDemo('blueprintactions/search', body)))
      return guid
    },
    render: (blueprint: string) => render({ cluster: host, blueprint, target: null, select: false }),
  }
}
