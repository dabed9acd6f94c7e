const HOST = /^[a-z0-9](?:[a-z0-9.-]*[a-z0-9])?$/i

/** May this text name a cluster, and so become part of a path, an address or a key? */
export function isSafeHost(host: unknown): host is string {
  return typeof host === 'string' && HOST.test(host)
}

/** The cluster that a segment of a path names, in lower case. */
export function hostInSegment(segment: string): string | null {
  try {
    const host = decodeURIComponent(segment).toLowerCase()
    return isSafeHost(host) ? host : null
  } catch {
    return null
  }
}
