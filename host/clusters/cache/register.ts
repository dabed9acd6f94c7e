import type { Page } from '#runtime/types'
import type { HostBridge } from '../../lib/types'
import type { BlueprintCache } from './blueprint-cache'

/**
 * Lets pages use the cache of their own cluster. The cache refuses every host, guid and record it can't use. `onPut` is
 * called after each copy: only now can a blueprint that was opened for the first time be one of the recent ones.
 */
export function registerCache(bridge: HostBridge, cache: BlueprintCache, onPut: () => void): void {
  async function keep(host: string, record: unknown): Promise<boolean> {
    const isKept = await cache.put(host, record)
    if (isKept) onPut()
    return isKept
  }
  bridge.handle('cachePut', (_, host, record) => keep(host, record))

  /** The pieces of copies that pages are still sending, by blueprint. */
  const coming = new WeakMap<Page, Map<string, string[]>>()
  bridge.handle('cachePutPiece', async ({ page }, host, guid, index, text, isLast) => {
    const copies = coming.get(page) ?? new Map<string, string[]>()
    coming.set(page, copies)
    const pieces = index === 0 ? [] : copies.get(guid)
    // The page has begun anew, or is another document, so this piece doesn't follow the last one.
    if (pieces?.length !== index) return false
    pieces.push(text)
    copies.set(guid, pieces)
    if (!isLast) return true
    copies.delete(guid)
    return keep(host, JSON.parse(pieces.join('')))
  })
  bridge.handle('cacheGet', (_, host, guid) => cache.get(host, guid))
  bridge.handle('cacheList', (_, host) => cache.list(host))
  bridge.handle('cacheStats', (_, host) => cache.stats(host))
  bridge.handle('cachePurge', (_, host) => cache.purge(host))
  bridge.handle('cacheTouch', (_, host, guid) => typeof guid === 'string' && cache.touch(host, guid))
}
