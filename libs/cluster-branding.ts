export interface ClusterBranding {
  name: string
}

interface NamedCluster {
  host: string
  name?: string
}

// Characters that could reorder the name so that another host seems to stand beside it.
const DIRECTION_CONTROLS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g

export function normalizeClusterName(name: unknown): string {
  if (typeof name !== 'string') return ''
  return name.replace(DIRECTION_CONTROLS, '').trim().replace(/\s+/g, ' ')
}

export function clusterBranding(settings?: { cluster_name?: unknown } | null): ClusterBranding {
  return { name: normalizeClusterName(settings?.cluster_name) }
}

export function clusterNameForHost(host: string, clusters: readonly NamedCluster[] = []): string {
  const wanted = String(host).toLowerCase()
  const cluster = clusters.find((entry) => String(entry.host).toLowerCase() === wanted)
  return normalizeClusterName(cluster?.name) || host
}

/** The label of native menus: a configured name never stands without its host. */
export function clusterNavigationLabel(host: string, clusters: readonly NamedCluster[] = []): string {
  const name = clusterNameForHost(host, clusters)
  return name === host ? host : `${name} · ${host}`
}
