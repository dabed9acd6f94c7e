import { START_LOCATION, type Router } from 'vue-router'
import { ClusterRest } from '../cluster/cluster-rest'
import { saveRoute, syncStart } from './desktop'
import { isFramed } from '../blueprints/embed-preview'

export interface RouteReports {
  /** The next navigation asks for background sync again. */
  forgetSync(): void
  stop(): void
}

/** Tells the host process where the window is, and has it sync the cluster that the window shows. */
export function reportRoutes(router: Router): RouteReports {
  let syncedHost: string | null = null

  const stop = router.afterEach((to, from, failure) => {
    const host = String(to.params.host ?? '')
    if (failure || !host || isFramed()) return
    if (to.name !== 'assistant_window' && !to.meta.secret) {
      const saved = saveRoute(host, to.fullPath)
      // A fresh page reaches its cluster from the start; one that moves to another waits until the host process knows.
      if (from !== START_LOCATION && from.params.host !== host) ClusterRest.holdRequests(saved)
    }
    if (host === syncedHost) return
    void syncStart(host).then((started) => {
      if (started) syncedHost = host
    })
  })

  return {
    forgetSync() {
      syncedHost = null
    },
    stop,
  }
}
