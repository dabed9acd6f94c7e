import type { HostBridge } from '../../lib/types'
import type { BlueprintCache } from './blueprint-cache'

/**
 * What a page may ask of its own cluster's cache. The cache refuses every host, guid and record it can't use. `onPut`:
 * only now can a blueprint that was opened for the first time be one of the recent ones.
 */
export function registerCache(bridge: HostBridge, cache: BlueprintCache, onPut: () => void): void {
  bridge.handle('cachePut', async (_, host, record) => {
    const isKept = await cache.put(host, record)
    if (isKept) onPut()
    return isKept
  })
  bridge.handle('cacheGet', (_, host, guid) => cache.get(host, guid))
  bridge.handle('cacheList', (_, host) => cache.list(host))
  bridge.handle('cacheStats', (_, host) => cache.stats(host))
  bridge.handle('cachePurge', (_, host) => cache.purge(host))
  bridge.handle('cacheTouch', (_, host, guid) => typeof guid === 'string' && cache.touch(host, guid))
}
