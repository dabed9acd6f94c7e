import { isSafeHost } from '#libs/safe-host'
import type { NavigationGuardReturn, RouteLocationNormalized } from 'vue-router'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { oauthState } from '#core/blueprints/oauth-state'
import { signInHanded } from './sign-in/resume'
import { Utils } from '#core/utils'

export function routeGuard(to: RouteLocationNormalized): NavigationGuardReturn {
  const { host, token } = to.params

  if ((to.query.code || to.query.error) && to.query.state && host === 'oauth') {
    const cluster = clusterOfState(to.query.state)
    return cluster ? `/${cluster}${to.fullPath}` : false
  }

  if (!ClusterRest.customHost && host) ClusterRest.customHost = String(host)

  if (token && host && to.path.toLowerCase().includes('/access_token/')) return true

  const { access_token: handedToken, ...query } = to.query
  if (handedToken) {
    signInHanded(String(handedToken), host && String(host))
    return { path: to.path, query, hash: to.hash, replace: true }
  }

  Utils.closeMobileSidebar()
  Utils.closeTopbarDropdown()
  Utils.toggleDevtoolsListener(to.query)
  Utils.showLogin()
  return true
}

/**
 * The cluster that started an OAuth sign-in: the first field of the provider's `state`. It comes from outside and
 * becomes the start of an address, so anything but a plain host name would let the sign-in code leave the studio.
 */
function clusterOfState(state: unknown): string | null {
  const [host] = oauthState(state)
  return isSafeHost(host) && host !== 'oauth' ? host : null
}
