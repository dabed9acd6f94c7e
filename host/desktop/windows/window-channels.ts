/*
 * Connects what pages ask over the bridge with the window manager and the stored window state. A
 * route report first has to pass checks on its sender, host and route; then it claims the window
 * for the cluster and is stored. Session news goes from one page to those of another kind. The
 * returned function pushes the list of open clusters and runs only when the caller calls it.
 */
import type { Windows } from '#runtime/types'
import type { ClusterRegistry } from '../../clusters/clusters'
import { hostFromRoute, isAstray } from '../../lib/request-host'
import { carriesToken } from '../../lib/token-address'
import type { HostBridge, Logger } from '../../lib/types'
import { clusterKey } from './window-manager'
import type { StudioWindows } from '.'
import type { WindowManager } from './window-manager'
import type { WindowState } from './window-state'

/** Answers what pages ask about windows, and tells them which clusters have one. */
export function registerWindows({
  bridge,
  manager,
  state,
  registry,
  windows,
  pages,
  onRouteSaved,
  log,
}: {
  bridge: HostBridge
  manager: WindowManager
  state: WindowState
  registry: Pick<ClusterRegistry, 'knows'>
  windows: Pick<Windows, 'of'>
  pages: Pick<StudioWindows['pages'], 'all' | 'recordOf'>
  onRouteSaved(): void
  log: Logger
}): { broadcastOpenClusters(): void } {
  bridge.handle('saveRoute', (from, host, route) => {
    const key = clusterKey(host)
    const win = manager.ownsContents(from.page) ? windows.of(from.page) : null
    if (!key || !win) return
    // Host and route must agree: "/b.example/home" reported for a.example is dropped. A route with
    // a token is dropped before anything is stored.
    if (typeof route !== 'string' || hostFromRoute(route) !== key || carriesToken(route)) return
    manager.adopt(key, win)
    // A report knows only the route, so the bounds stored earlier are passed along.
    state.save(key, { bounds: state.get(key)?.bounds ?? null, route })
    onRouteSaved()
  })

  bridge.handle('lastRoute', (_, host) => state.get(clusterKey(host) ?? '')?.route ?? null)
  bridge.handle('listOpenClusters', () => manager.listOpen())

  bridge.handle('openCluster', (_, host, route) => {
    const key = clusterKey(host)
    if (!key || !registry.knows(key)) return false
    if (typeof route === 'string' && carriesToken(route)) {
      log.warn('refused to open', key, 'on a route that carries an access token')
      return false
    }
    // A route that fails here is ignored and the cluster opens without it. The key is already
    // normalised, so "/A.example/home" fails as well.
    const leadsThere = typeof route === 'string' && route.startsWith(`/${key}/`) && hostFromRoute(route) === key
    if (leadsThere) manager.showRoute(key, route)
    else manager.openCluster(key)
    return true
  })

  // Windows hear each other by themselves. Each page of the Assistant's window stands apart, on an origin of its own.
  bridge.handle('tellSession', ({ page }, host, news) => {
    const { kind } = pages.recordOf(page)!
    for (const other of pages.all()) {
      const to = pages.recordOf(other)
      // The sender is of its own kind, so it gets no echo. The host comes last in the object and
      // wins over one inside the news.
      if (to && to.kind !== kind && !isAstray(to, host)) bridge.push(other, 'onSessionNews', { ...news, host })
    }
  })

  return {
    broadcastOpenClusters() {
      for (const page of pages.all()) bridge.push(page, 'onOpenClustersChanged', manager.listOpen())
    },
  }
}
