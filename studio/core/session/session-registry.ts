import { normalizeClusterName } from '#libs/cluster-branding'
import { normalizeClusterColor } from '#libs/cluster-color'
import type { ClusterRecord, SessionRecord } from '#libs/records'
import { isObject, textOf } from '#libs/values'

/*
 * Where a plain browser keeps its sign-ins: one object in local storage, a property per cluster host. The desktop
 * application keeps them in its vault instead.
 */

/** Their key in local storage. */
export const SIGN_INS = 'active_sessions'

interface Entry {
  hostname?: unknown
  username?: unknown
  access_token?: unknown
  /** Unix seconds. */
  last_connected_timestamp?: unknown
  cluster_color?: unknown
  cluster_name?: unknown
}

type Registry = Record<string, Entry>

function read(): Registry {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(SIGN_INS) ?? '')
    if (!isObject(stored)) return {}
    return Object.fromEntries(Object.entries(stored).filter((pair): pair is [string, Entry] => isObject(pair[1])))
  } catch {
    return {}
  }
}

function write(registry: Registry): boolean {
  try {
    localStorage.setItem(SIGN_INS, JSON.stringify(registry))
    return true
  } catch {
    return false
  }
}

const entryOf = (registry: Registry, host: string): Entry | undefined =>
  Object.hasOwn(registry, host) ? registry[host] : undefined

const entryNamed = (registry: Registry, host: string): Entry | undefined =>
  entryOf(registry, host) ?? Object.values(registry).find(({ hostname }) => hostname === host)

/** An empty value removes the field. */
function setField(entry: Entry, field: 'cluster_color' | 'cluster_name', value: string): void {
  if (value) entry[field] = value
  else delete entry[field]
}

const seconds = (milliseconds: unknown): number | undefined =>
  typeof milliseconds === 'number' && milliseconds > 0 ? Math.floor(milliseconds / 1000) : undefined

export function listKnownClusters(): ClusterRecord[] {
  return Object.entries(read())
    .map(([host, entry]) => {
      const seen = entry.last_connected_timestamp
      const color = normalizeClusterColor(entry.cluster_color)
      const name = normalizeClusterName(entry.cluster_name)
      return {
        host: textOf(entry.hostname) || host,
        lastSeen: typeof seen === 'number' ? seen * 1000 : 0,
        ...(color && { color }),
        ...(name && { name }),
      }
    })
    .toSorted((a, b) => b.lastSeen - a.lastSeen)
}

/** Marks a cluster as used; it never adds one. A colour that is no text leaves the stored one alone. */
export function touchKnownCluster(host: string, lastSeen?: number, color?: string | null): void {
  const registry = read()
  const entry = entryOf(registry, host)
  if (!entry) return
  entry.last_connected_timestamp = seconds(lastSeen) ?? seconds(Date.now())
  delete (entry as { last_connected?: unknown }).last_connected // an older form of the time
  if (typeof color === 'string') setField(entry, 'cluster_color', normalizeClusterColor(color))
  write(registry)
}

export function setKnownClusterColor(host: string, color: unknown): boolean {
  const registry = read()
  const entry = entryOf(registry, host)
  if (!entry) return false
  setField(entry, 'cluster_color', normalizeClusterColor(color))
  return write(registry)
}

export function setKnownClusterName(host: string, name: unknown): boolean {
  const registry = read()
  const entry = host ? entryNamed(registry, host) : undefined
  if (!entry) return false
  setField(entry, 'cluster_name', normalizeClusterName(name))
  return write(registry)
}

export function getBrowserSession(host: string): SessionRecord | null {
  const entry = entryNamed(read(), host)
  if (!entry) return null
  return {
    host: textOf(entry.hostname) || host,
    username: textOf(entry.username),
    token: textOf(entry.access_token),
  }
}

export function saveBrowserSession(session: SessionRecord & { lastSeen?: number }): boolean {
  const { host, username, token, lastSeen } = session
  if (!host) return false
  const registry = read()
  const seen = seconds(lastSeen)
  registry[host] = {
    ...entryOf(registry, host),
    hostname: host,
    username: username || '',
    access_token: token || '',
    ...(seen && { last_connected_timestamp: seen }),
  }
  return write(registry)
}

/** Removes whatever `getBrowserSession` would find, so that no token outlives its sign-out. */
export function removeBrowserSession(host: string): boolean {
  const others = Object.entries(read()).filter(([key, { hostname }]) => key !== host && hostname !== host)
  return write(Object.fromEntries(others))
}
