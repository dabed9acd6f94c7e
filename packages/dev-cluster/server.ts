import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { keepIn } from './keep'
import { PROFILES } from './seed/profiles'
import { createSite, type Site } from './site'
import { createCrossOrigin, isLocalHost } from './transport/cross-origin'
import { createHttp } from './transport/http'
import { createSockets } from './transport/socket'

const LOOPBACK = /^127(?:\.\d{1,3}){3}$/

export interface ClusterServerOptions {
  /** A loopback address: the cluster takes any password. */
  address?: string
  /** 0 takes a free one. */
  port?: number
  /** The file that keeps the data between two starts; without it every start begins afresh. */
  keep?: string
  seed?: string
  now?: () => number
  /** No invented traffic. */
  quiet?: boolean
  /** Where the sign-in returns to. */
  studioOrigin?: string
}

export interface ClusterServer {
  start(): Promise<void>
  stop(): Promise<void>
  readonly url: string
}

export function createCluster(options: ClusterServerOptions = {}): ClusterServer {
  const { address = '127.0.0.1', port = 8000, keep, seed = 'halden-moss', now = Date.now, quiet = false } = options
  const { studioOrigin = 'http://localhost:5173' } = options
  if (!LOOPBACK.test(address)) throw new Error(`The cluster listens on this machine only, not on ${address}`)

  const crossOrigin = createCrossOrigin({ studioOrigin })
  const answer = createHttp({ crossOrigin, studioOrigin })
  const sockets = createSockets()
  const sites = new Map<string, Site>()
  let stopKeeping = () => {}

  /** The name in the request chooses the cluster. Any other name of this machine means the main one. */
  function siteOf(host = '') {
    const name = host.replace(/:\d+$/, '').toLowerCase()
    return isLocalHost(name) ? (sites.get(name) ?? sites.get(PROFILES[0].host)!) : undefined
  }

  const server = createServer((request, response) => {
    const site = siteOf(request.headers.host)
    if (site) void answer(site, request, response)
    else response.writeHead(403).end('This name does not belong to the development cluster.')
  })
  // A client may use a connection again in the very moment in which it would be closed for its idleness.
  server.keepAliveTimeout = 0
  server.on('upgrade', (request, socket, head) => {
    const { host = '', origin } = request.headers
    const site = siteOf(host)
    if (site?.unreachable) return socket.destroy()
    const refused = !site || !crossOrigin.admits(origin, host) ? '403 Forbidden' : null
    const known = /^\/(?:ws|kelm-ws)(?:\?|$)/.test(request.url ?? '') ? null : '404 Not Found'
    const status = refused ?? known
    if (status) return socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`)
    sockets.accept(site!, request, socket, head)
  })

  return {
    async start() {
      await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, address, resolve))
      const { port: taken } = server.address() as AddressInfo
      for (const profile of PROFILES) {
        // Only at its usual address the cluster has names, by which browsers tell the sites apart.
        const host = address === '127.0.0.1' ? profile.host : address
        const origins = { cluster: `http://${host}:${taken}`, studio: studioOrigin }
        sites.set(profile.host, createSite({ profile, seed, now, quiet, origins }))
      }
      if (keep) stopKeeping = keepIn(keep, sites)
    },
    async stop() {
      const closed = new Promise((resolve) => server.close(resolve))
      for (const site of sites.values()) site.end()
      stopKeeping()
      sockets.close()
      server.closeAllConnections()
      await closed
    },
    get url() {
      return `http://${address}:${(server.address() as AddressInfo | null)?.port ?? port}`
    },
  }
}
