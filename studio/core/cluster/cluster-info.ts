import { clusterBranding, type ClusterBranding } from '#libs/cluster-branding'
import { isObject } from '#libs/values'
import { Auth, type AuthClient } from '../session/auth'
import { ClusterRest, type ClusterRestClient } from './cluster-rest'
import { ClusterSocket } from './cluster-socket'
import { listClusters, updateClusterName } from '../window/desktop'
import { eventhub, type Eventhub } from '../events/eventhub'
import { Scopes } from '../session/scopes'

/** The cluster's description of itself. */
export interface NodeInfo {
  host?: string
  core?: { version?: string }
  flags?: { has_uicomponents?: boolean; has_homeassist?: boolean; [flag: string]: unknown }
  production?: boolean
  ip?: string
  cluster_color?: string
  [field: string]: unknown
}

export interface ClusterIdentity {
  production: boolean
  configuredColor: string
}

export interface ClusterInfoOptions {
  rest: Pick<ClusterRestClient, 'customHost' | 'request'>
  socket: Pick<typeof ClusterSocket, 'request'>
  auth: Pick<AuthClient, 'user' | 'hasAccessTo'>
  hub: Pick<Eventhub, 'on'>
  /** Writes the name of a cluster into the registry of known clusters. */
  rename(host: string, name: string): Promise<void>
  /** The name that the registry has for a cluster. */
  knownName(host: string): Promise<string>
}

export function createClusterInfo({ rest, socket, auth, hub, rename, knownName }: ClusterInfoOptions) {
  let infoHost = ''
  let request: Promise<NodeInfo | null> | null = null
  let brandingHost = ''
  let branding: ClusterBranding | null = null
  let brandingRequest: Promise<ClusterBranding> | null = null

  /** Forgets the answers of another cluster once the window has left it. */
  function followHost(): void {
    if (infoHost === rest.customHost) return
    infoHost = rest.customHost
    clusterInfo.info = null
    request = null
  }

  async function ask(): Promise<NodeInfo | null> {
    const host = rest.customHost
    const answer = await socket.request('GET', 'info').catch(() => null)
    if (!isObject(answer)) return null
    if (host === infoHost) clusterInfo.info = answer
    return answer
  }

  async function known(): Promise<NodeInfo | null> {
    followHost()
    return clusterInfo.info ?? clusterInfo.loadInfo()
  }

  function keepBranding(host: string, settings: unknown): ClusterBranding {
    const built = clusterBranding(isObject(settings) ? settings : null)
    if (host === brandingHost) {
      branding = built
      void rename(host, built.name)
    }
    return built
  }

  const clusterInfo = {
    /** Cleared whenever the connection comes back: the cluster may have been changed meanwhile. */
    info: null as NodeInfo | null,

    /** Always asks again; callers at the same time share one answer. */
    loadInfo(): Promise<NodeInfo | null> {
      followHost()
      if (request) return request
      const own = ask().finally(() => {
        if (request === own) request = null
      })
      return (request = own)
    },

    getHost: async () => (await known())?.host ?? null,
    getVersion: async () => (await known())?.core?.version ?? null,
    getUserIP: async () => (await known())?.ip ?? null,
    isProduction: async () => (await known())?.production === true,
    hasUIComponents: async () => (await known())?.flags?.has_uicomponents !== false,
    hasHomeAutomation: async () => (await known())?.flags?.has_homeassist === true,

    /** "v3.12.4" as 31204, so that versions compare as numbers. */
    async getVersionNumber(): Promise<number | '?'> {
      const version = await clusterInfo.getVersion()
      if (!version) return '?'
      const parts = version.split('.').map((part) => part.replace('v', '').padStart(2, '0'))
      return Number(parts.join(''))
    },

    async getClusterIdentity(): Promise<ClusterIdentity> {
      const info = await known()
      const color = info?.cluster_color
      return { production: info?.production === true, configuredColor: typeof color === 'string' ? color : '' }
    },

    async getClusterBranding(): Promise<ClusterBranding> {
      const host = rest.customHost
      if (!host) return { name: '' }
      if (host !== brandingHost) {
        brandingHost = host
        branding = brandingRequest = null
      }
      if (!auth.hasAccessTo('manage_node_settings') || !Scopes.hasScope('node_settings_view', auth.user)) {
        branding = null
        return { name: '' }
      }
      if (branding) {
        void rename(host, branding.name)
        return branding
      }
      const own = (brandingRequest ??= rest
        .request('GET', '_system/node_settings')
        .then((settings) => keepBranding(host, settings))
        .catch(async () => ({ name: await knownName(host) }))
        .finally(() => {
          if (brandingRequest === own) brandingRequest = null
        }))
      return own
    },

    /** Takes over the branding in node settings that were just saved. */
    setClusterBranding(settings: unknown): ClusterBranding {
      brandingHost = rest.customHost
      return keepBranding(brandingHost, settings)
    },
  }

  hub.on('connection:state', (state) => {
    if (state !== 'open') return
    // The cluster may have been updated meanwhile, so its info is read again.
    clusterInfo.info = null
    void clusterInfo.loadInfo()
  })
  return clusterInfo
}

export const ClusterInfo = createClusterInfo({
  rest: ClusterRest,
  socket: ClusterSocket,
  auth: Auth,
  hub: eventhub,
  rename: updateClusterName,
  knownName: async (host) => (await listClusters())?.find((known) => known.host === host)?.name ?? '',
})
