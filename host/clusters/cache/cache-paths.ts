import { isSafeHost } from '#libs/safe-host'
import { join } from 'node:path'

const GUID = /^[a-z0-9](?:[a-z0-9._-]*[a-z0-9])?$/i

/** Where a cluster's blueprints are kept, or null for a text that can't be one plain folder name. */
export function cacheDirFor(userDataPath: string, host: unknown): string | null {
  return isSafeHost(host) ? join(userDataPath, 'clusters', host.toLowerCase(), 'cache') : null
}

export function flowPathFor(cacheDir: string, guid: unknown): string | null {
  return typeof guid === 'string' && GUID.test(guid) ? join(cacheDir, 'flows', `${guid}.json`) : null
}
