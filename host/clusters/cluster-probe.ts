import { clusterOriginFor } from '#libs/cluster-origin'
import type { ProbeResult } from '#libs/records'
import { causeOf, messageOf } from '#libs/values'
import { readText } from '#libs/read-text'
import type { HostBridge, Logger } from '../lib/types'

export const PROBE_TIMEOUT_MS = 12_000
/** The longest answer to read, many times what a cluster says of itself. */
const MOST_BYTES = 2 ** 20

export type ClusterProbe = (host: string) => Promise<ProbeResult>

export function probeUrlFor(host: unknown): string | null {
  const origin = clusterOriginFor(host)
  return origin && `${origin}/api/v1/info`
}

/** Asks a cluster for its public info document. Any answer, an error too, shows that the cluster is there. */
export function createClusterProbe(options: { fetch: typeof fetch; log?: Logger; timeout?: number }): ClusterProbe {
  const { fetch, log, timeout = PROBE_TIMEOUT_MS } = options

  return async (host) => {
    const url = probeUrlFor(host)
    if (!url) return { ok: false, reason: 'invalid-host' }
    const abort = new AbortController()
    const deadline = setTimeout(() => abort.abort(new Error('no answer in time')), timeout)
    try {
      const answer = await fetch(url, {
        headers: { Accept: 'application/json' },
        credentials: 'omit',
        signal: abort.signal,
      })
      const info: unknown = await readText(answer, MOST_BYTES)
        .then(JSON.parse)
        .catch(() => null)
      return { ok: answer.ok, status: answer.status, info }
    } catch (error) {
      log?.info('probe failed for', host, '-', messageOf(causeOf(error)))
      return { ok: false, reason: 'unreachable' }
    } finally {
      clearTimeout(deadline)
    }
  }
}

export function registerClusterProbe(bridge: HostBridge, probe: ClusterProbe): void {
  bridge.handle('probeCluster', (_, host) => probe(host))
}
