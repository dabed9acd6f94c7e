import { clusterOriginFor } from '#libs/cluster-origin'
import { probeCluster } from '#core/window/desktop'

export interface ClusterAnswer {
  core?: { version?: unknown }
  flags?: { has_remote_auth?: unknown }
}

/**
 * Asks for the info of a host that is only being typed. It sends no token and leaves the window's own cluster alone, so
 * that a signed-in window below the sign-in page never talks to the typed host.
 */
export async function clusterInfo(host: string): Promise<ClusterAnswer> {
  const probe = await probeCluster(host)
  if (probe && !probe.ok) throw new Error('Failed to fetch')
  if (probe) return asRecord('info' in probe ? probe.info : null)
  const origin = clusterOriginFor(host)
  if (!origin) throw new Error('Failed to fetch')
  const reply = await fetch(`${origin}/api/v1/info`)
  const info = asRecord(await reply.json())
  if (!reply.ok) throw new Error(String('error' in info ? info.error : reply.status))
  return info
}

const asRecord = (value: unknown): ClusterAnswer => (typeof value === 'object' && value !== null ? value : {})

/** The address of the cluster's own sign-in page, with the place where this studio is served. */
export function remoteSignInAddress(host: string, studioHost = location.hostname): string {
  const local = studioHost === 'localhost'
  const query = new URLSearchParams({
    redirect: local ? 'studio-localhost' : 'studio',
    studio: local ? 'localhost-login' : 'login',
  })
  const origin = host === 'localhost' ? 'http://localhost:8000' : `https://${host}`
  return `${origin}/login?${query}`
}
