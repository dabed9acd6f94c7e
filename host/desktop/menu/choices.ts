import { clusterNavigationLabel } from '#libs/cluster-branding'
import type { ClusterRecord } from '#libs/records'
import type { MenuItem } from '#runtime/types'
import { clusterDot } from './color-dot'
import type { RecentBlueprint } from './recents'

// Lists that several native menus offer.

export const NO_CLUSTERS: MenuItem = { label: 'No saved clusters', enabled: false }
const NO_RECENTS: MenuItem = { label: 'No recent blueprints', enabled: false }

export const orNone = (items: MenuItem[], none: MenuItem): MenuItem[] => (items.length > 0 ? items : [none])

export const clusterItem = (host: string, clusters: readonly ClusterRecord[], click: () => void): MenuItem => ({
  label: clusterNavigationLabel(host, clusters),
  icon: clusterDot(host, clusters),
  click,
})

export const clusterChoices = (clusters: readonly ClusterRecord[], open: (host: string) => void): MenuItem[] =>
  orNone(
    clusters.map(({ host }) => clusterItem(host, clusters, () => open(host))),
    NO_CLUSTERS,
  )

export const recentLabel = (
  { host, title }: RecentBlueprint,
  clusters: readonly ClusterRecord[],
  gap: string,
): string => `${title}${gap}(${clusterNavigationLabel(host, clusters)})`

export const recentChoices = (
  recents: readonly RecentBlueprint[],
  clusters: readonly ClusterRecord[],
  open: (recent: RecentBlueprint) => void,
): MenuItem[] =>
  orNone(
    recents.map((recent) => ({
      label: recentLabel(recent, clusters, '  '),
      icon: clusterDot(recent.host, clusters),
      click: () => open(recent),
    })),
    NO_RECENTS,
  )
