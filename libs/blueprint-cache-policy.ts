import type { CacheRecord } from './records'
import { isObject } from './values'

// A blueprint has one place in the cache, and what stands there is always the draft: the blocks as the editor shows
// them. A read-only view shows the published blocks, so it neither reads nor writes that place.

/** The category of a blueprint, told by its starter block. Readers of the cache filter on these words. */
export const STARTER_CATEGORY: ReadonlyMap<unknown, string> = new Map([
  ['trigger_custom_function', 'function'],
  ['state_page', 'page'],
  ['uicomponent_page', 'page'],
  ['web_page', 'page'],
  ['state_flow_modal', 'modal'],
  ['uicomponent_modal', 'modal'],
  ['on_startup_register_uri_get', 'api'],
  ['on_startup_register_uri_post', 'api'],
  ['on_startup_register_uri_put', 'api'],
  ['on_startup_register_uri_delete', 'api'],
  ['on_startup_register_uri_patch', 'api'],
  ['on_startup_register_uri_file', 'api'],
  ['on_storage_create', 'storage_event'],
  ['on_storage_update', 'storage_event'],
  ['on_storage_delete', 'storage_event'],
  ['schedule_repeating_event', 'scheduled'],
])

/** A block as far as the cache reads it. */
export interface CachedBlock {
  type?: unknown
  _meta?: { updated?: unknown } | null
}

type Blocks = readonly (CachedBlock | null | undefined)[]

/** A blueprint document, or a flat entry of a listing. */
export interface CacheableBlueprint {
  guid?: string
  title?: string
  name?: string
  _meta?: { guid?: string } | null
}

export function categoryOf(actions?: Blocks | null): string {
  for (const block of actions ?? []) {
    const category = STARTER_CATEGORY.get(block?.type)
    if (category) return category
  }
  return 'unknown'
}

/** When the blocks last changed, in seconds. The document's own time only tells when it was last saved. */
export function maxUpdated(actions?: Blocks | null): number {
  let newest = 0
  for (const block of actions ?? []) {
    const updated = block?._meta?.updated
    if (typeof updated === 'number' && updated > newest) newest = updated
  }
  return newest
}

export function toCacheRecord(blueprint: CacheableBlueprint, actions: CachedBlock[]): CacheRecord {
  return {
    guid: blueprint._meta?.guid || blueprint.guid || '',
    title: blueprint.title || blueprint.name || '',
    category: categoryOf(actions),
    updated: maxUpdated(actions),
    actions,
  }
}

export const shouldReadCache = ({ isReadOnly }: { isReadOnly?: unknown }): boolean => isReadOnly !== true

/** A record without blocks is a miss: an empty canvas would claim to show a blueprint that it doesn't show. */
export function resolveFallback(cached: unknown): { actions: unknown[]; servingFromCache: boolean } {
  const actions = isObject(cached) && Array.isArray(cached.actions) ? cached.actions : []
  return { actions, servingFromCache: actions.length > 0 }
}

export function shouldPaintStale(load: { isReadOnly?: unknown; isCanvas?: unknown; cached: unknown }): boolean {
  return load.isReadOnly !== true && load.isCanvas !== true && resolveFallback(load.cached).servingFromCache
}

/** `rawCount` is the length of the cluster's answer before anything was dropped from it. */
export function shouldRepairTruncation(load: {
  rawCount: number
  servingFromCache?: unknown
  pageLimit: number
}): boolean {
  return load.servingFromCache !== true && load.rawCount >= load.pageLimit
}

export function shouldCache(load: {
  isCanvas?: unknown
  servingFromCache?: unknown
  isReadOnly?: unknown
  actionCount: unknown
  blueprint: unknown
}): boolean {
  if (load.isCanvas === true || load.servingFromCache === true || load.isReadOnly === true) return false
  if (typeof load.actionCount !== 'number' || !(load.actionCount > 0)) return false
  const meta = isObject(load.blueprint) ? load.blueprint._meta : null
  return isObject(meta) && typeof meta.guid === 'string' && meta.guid !== ''
}
