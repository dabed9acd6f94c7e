const HOST = /^[a-z0-9](?:[a-z0-9.-]*[a-z0-9])?$/i

/** May this text name a cluster, and so become part of a path, an address or a key? */
export function isSafeHost(host: unknown): host is string {
  return typeof host === 'string' && HOST.test(host)
}
