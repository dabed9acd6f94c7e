import type { ClusterGrant } from '#runtime/types'
import { APP_ORIGIN, hostFromUrl, isAstray } from '../lib/request-host'
import type { PageRecord } from '../lib/types'

const HEADERS = {
  'Access-Control-Allow-Origin': APP_ORIGIN,
  'Access-Control-Allow-Credentials': 'true',
  'Access-Control-Allow-Headers': 'x-authtoken, content-type, authorization',
  'Access-Control-Allow-Methods': 'GET, POST, PUT, PATCH, DELETE, OPTIONS',
}

// A rule holds one fixed origin, so there is one for every address at which clusters offer their socket.
const SOCKETS = ['', ':8000'].flatMap((port) => ['/ws', '/kelm-ws'].map((path) => ({ port, path })))

/**
 * Clusters answer only the web origins they know, and the studio's is none of them. A page may get around that on one
 * cluster only: the one that its own address names.
 */
export function grantFor(pageUrl: string, record: PageRecord | null = null): ClusterGrant | null {
  const host = pageUrl.startsWith(`${APP_ORIGIN}/`) ? hostFromUrl(pageUrl) : null
  if (host === null || isAstray(record, host)) return null
  return {
    host,
    addIfMissing: HEADERS,
    sockets: SOCKETS.flatMap(({ port, path }) => [
      { url: `wss://${host}${port}${path}`, origin: `https://${host}${port}` },
      { url: `ws://${host}${port}${path}`, origin: `http://${host}${port}` },
    ]),
  }
}
