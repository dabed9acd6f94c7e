import { clusterNavigationLabel } from '#libs/cluster-branding'
import type { ClusterRecord, OpenClusterEntry } from '#libs/records'
import { messageOf } from '#libs/values'
import type { MenuItem, Tray, Trays } from '#runtime/types'
import { join } from 'node:path'
import type { ClusterRegistry } from '../../clusters/clusters'
import { clusterDot } from './color-dot'
import type { HealthPoll } from '../../clusters/health-poll'
import { clusterItem } from './choices'
import type { Logger } from '../../lib/types'
import type { WindowManager } from '../windows/window-manager'

const REACHABLE = '#10b981'
const UNREACHABLE = '#dc2626'

/** The menu bar of macOS tints its images itself; elsewhere the coloured tile shows on any background. */
export const trayIconPath = (platform: NodeJS.Platform, folder: string): string =>
  join(folder, platform === 'darwin' ? 'trayTemplate.png' : 'icon.png')

/** The menu of the tray icon: the state of every open cluster, and a way to the others. */
export function buildTrayMenu({
  openClusters,
  savedClusters,
  health,
  actions,
}: {
  openClusters: readonly OpenClusterEntry[]
  savedClusters: readonly ClusterRecord[]
  /** Absent until a cluster was probed: then its dot shows its own colour. */
  health: ReadonlyMap<string, boolean>
  actions: { focusCluster(host: string): void; openCluster(host: string): void }
}): MenuItem[] {
  const open = openClusters.map(({ host }): MenuItem => {
    const ok = health.get(host)
    const label = clusterNavigationLabel(host, savedClusters)
    return {
      label: ok === false ? `${label} (unreachable)` : label,
      icon: clusterDot(host, savedClusters, ok === undefined ? undefined : ok ? REACHABLE : UNREACHABLE),
      click: () => actions.focusCluster(host),
    }
  })
  const closed = savedClusters
    .filter(({ host }) => !openClusters.some((entry) => entry.host === host))
    .map(({ host }) => clusterItem(host, savedClusters, () => actions.openCluster(host)))

  return [
    ...(open.length > 0 ? open : [{ label: 'No cluster windows open', enabled: false }]),
    ...(closed.length > 0 ? [{ type: 'separator' } as const, { label: 'Open Cluster', submenu: closed }] : []),
  ]
}

export interface StatusTray {
  refresh(): Promise<void>
  destroy(): void
}

/** The icon in the tray. It is only an extra: a desktop without a place for it costs one warning. */
export function createStatusTray({
  trays,
  icon,
  manager,
  registry,
  health,
  log,
}: {
  trays: Trays
  icon: string
  manager: Pick<WindowManager, 'listOpen' | 'focusCluster' | 'openCluster'>
  registry: Pick<ClusterRegistry, 'list'>
  health: Pick<HealthPoll, 'snapshot'>
  log: Logger
}): StatusTray {
  let tray: Promise<Tray> | null = null
  let installed = ''
  let destroyed = false
  let warned = false

  return {
    async refresh() {
      if (destroyed) return
      try {
        tray ??= trays.create({ id: 'kelm-studio', icon, tooltip: 'Kelm Studio' })
        const shown = await tray
        if (destroyed) return
        const items = buildTrayMenu({
          openClusters: manager.listOpen(),
          savedClusters: registry.list(),
          health: health.snapshot(),
          actions: {
            focusCluster: (host) => void manager.focusCluster(host),
            openCluster: (host) => void manager.openCluster(host),
          },
        })
        // A new menu closes the one that the operator has just opened.
        const next = JSON.stringify(items)
        if (next === installed) return
        installed = next
        shown.setMenu(items)
      } catch (error) {
        // The next refresh tries again: a panel may start after the studio.
        tray = null
        installed = ''
        if (!warned) log.warn('status tray unavailable:', messageOf(error))
        warned = true
      }
    },
    destroy() {
      destroyed = true
      tray?.then((shown) => shown.destroy()).catch(() => {})
      tray = null
    },
  }
}
