import { ClusterRest } from '#core/cluster/cluster-rest'

/** Opens the code of one record in a window of its own, without the side menu. */
export function openCodeWindow(page: 'codeeditor' | 'components/editor', guid: string): void {
  const width = Math.max(540, screen.width * devicePixelRatio - 800)
  const height = Math.max(960, screen.height * devicePixelRatio - 600)
  const features = `resizable,scrollbars,status,width=${width},height=${height},screenY=300,screenX=400`
  const address = `/${ClusterRest.customHost}/${page}/${encodeURIComponent(guid)}?hidesidebar=true`
  window.open(address, '_blank', features)
}
