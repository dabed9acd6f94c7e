import { ClusterRest } from '#core/cluster/cluster-rest'

/** Opens a snapshot in a window of its own. */
export function openPreviewWindow(guid: string): void {
  const address = `/${ClusterRest.customHost}/blueprints/snapshot/${encodeURIComponent(guid)}/preview`
  window.open(address, `snapshot_${guid.slice(0, 8)}`, 'resizable,scrollbars,status,width=1280,height=900')
}
