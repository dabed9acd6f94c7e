import { isObject, messageOf } from '#libs/values'
import { SyncFailure } from './cluster-client'
import type { SyncClient } from './cluster-client'

// A manifest names every blueprint of a cluster with a hash of its blocks: what is cached and not in it was deleted.
// Anything else that a cluster may answer would then empty the cache. So only an answer that says of itself that it is
// a whole manifest counts as one, and a single bad entry spoils it.

const GUID_PATTERN = /^[0-9a-z]{32,128}$/

interface Verdict {
  usable: boolean
  /** The first thing that is wrong. */
  detail: string
}

const verdict = (detail: string): Verdict => ({ usable: detail === '', detail })

/** Judges a map of guids to hashes. */
export function describeManifestMap(map: unknown): Verdict {
  if (!isObject(map)) return verdict('manifest is not a plain object')
  if (Object.hasOwn(map, 'error'))
    return verdict(`manifest map itself carries an "error" key (${JSON.stringify(map.error)})`)
  const entries = Object.entries(map)
  if (entries.length === 0) return verdict('manifest map is empty')
  for (const [guid, hash] of entries) {
    if (!GUID_PATTERN.test(guid)) return verdict(`key "${guid}" is not guid-shaped`)
    if (typeof hash !== 'string' || hash === '')
      return verdict(`value for "${guid}" is not a non-empty hash string (got ${JSON.stringify(hash)})`)
  }
  return verdict('')
}

/** Judges the whole answer. `count` gives away one that was cut off, `complete` an honest page of a longer one. */
export function describeManifestEnvelope(data: unknown): Verdict {
  if (!isObject(data)) return verdict('envelope is not a plain object')
  const { error, manifest, complete, count } = data
  if (Object.hasOwn(data, 'error')) return verdict(`envelope carries a top-level "error" (${JSON.stringify(error)})`)
  if (!isObject(manifest)) return verdict('envelope has no "manifest" object field')
  if (complete !== true) return verdict('envelope is missing "complete: true"')
  const { length } = Object.keys(manifest)
  return count === length
    ? describeManifestMap(manifest)
    : verdict(`"count" (${JSON.stringify(count)}) does not match manifest entry count (${length})`)
}

/**
 * What changed and what was deleted, by the hashes of what is cached. Before anything is removed because of this, the
 * manifest has to be as long as the cluster's list of blueprints: its sender may take one page for the whole.
 */
export function diffManifest({ manifest, cached }: { manifest: unknown; cached: unknown }) {
  const changed: string[] = []
  const deleted: string[] = []
  if (isObject(manifest) && isObject(cached) && describeManifestMap(manifest).usable) {
    for (const [guid, hash] of Object.entries(cached)) {
      if (!Object.hasOwn(manifest, guid)) deleted.push(guid)
      else if (manifest[guid] !== hash) changed.push(guid)
    }
  }
  return { changed, deleted }
}

export type ManifestProbe =
  | { available: true; reason: 'ok' }
  | { available: false; reason: 'rejected'; status: number; detail: string }
  | { available: false; reason: 'unusable-body'; detail: string }

/** Does the cluster have a manifest? Never fails. */
export async function probeManifest({ manifest }: Pick<SyncClient, 'manifest'>): Promise<ManifestProbe> {
  try {
    const { usable, detail } = describeManifestEnvelope(await manifest())
    return usable ? { available: true, reason: 'ok' } : { available: false, reason: 'unusable-body', detail }
  } catch (error) {
    const status = error instanceof SyncFailure ? error.status : 0
    return { available: false, reason: 'rejected', status, detail: messageOf(error) || 'no further detail' }
  }
}
