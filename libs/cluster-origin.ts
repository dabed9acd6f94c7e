import { isLocalClusterHost } from './local-host'
import { isSafeHost } from './safe-host'

/** The base address of a cluster's API, or null for a text that is no bare host name. */
export function clusterOriginFor(host: unknown): string | null {
  const name = typeof host === 'string' ? host.trim() : ''
  if (!isSafeHost(name)) return null
  return isLocalClusterHost(name) ? `http://${name}:8000` : `https://${name}`
}
