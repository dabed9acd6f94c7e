import { clusterColor, type ClusterColor } from '#libs/cluster-color'
import { shallowRef, watch, type ShallowRef } from 'vue'
import type { RouteLocationNormalizedLoaded } from 'vue-router'
import { ClusterInfo } from '../cluster/cluster-info'
import { updateClusterColor } from './desktop'
import type { TitleMarker } from './title-marker'
import { setWindowTitle } from './window-title'

export interface ClusterAccent {
  accent: ShallowRef<ClusterColor | null>
  /** Shows the colour that the operator has just chosen; empty for none. */
  recolor(color: string): void
}

/** Keeps the window's accent colour and title in step with the cluster that the route names. */
export function useClusterAccent(route: RouteLocationNormalizedLoaded, title: TitleMarker): ClusterAccent {
  const accent = shallowRef<ClusterColor | null>(null)
  const routeHost = () => {
    const host = String(route.params.host ?? '').toLowerCase()
    return host === 'oauth' ? '' : host
  }

  async function follow(host: string): Promise<void> {
    const identity = await ClusterInfo.getClusterIdentity().catch(() => null)
    // Without an info document the identity only holds defaults, which would wipe the colour kept for this cluster.
    if (!identity || !ClusterInfo.info || routeHost() !== host) return
    accent.value = clusterColor(host, identity)
    title.mark(identity.production ? host : null)
    void updateClusterColor(host, identity.configuredColor)
  }

  watch(
    [routeHost, () => route.path] as const,
    ([host], [before]) => {
      if (host !== before) {
        title.mark(null)
        accent.value = host ? clusterColor(host) : null
      }
      setWindowTitle('', host)
      if (host) void follow(host)
    },
    { immediate: true },
  )

  watch(
    accent,
    (now) => {
      const { style } = document.documentElement
      if (now) style.setProperty('--cluster-accent', now.color)
      else style.removeProperty('--cluster-accent')
    },
    { immediate: true },
  )

  return {
    accent,
    recolor(color) {
      if (!accent.value) return
      const host = routeHost()
      accent.value = clusterColor(host, { production: accent.value.production, configuredColor: color })
      void updateClusterColor(host, color)
    },
  }
}
