import type { RouteLocationNormalized } from 'vue-router'

// The page that a sign-in interrupts, across the change of address. Most can simply be opened again.
const KEY = 'studio_signin_interrupted'

export function leaveInterrupted({ meta, fullPath }: Pick<RouteLocationNormalized, 'meta' | 'fullPath'>): void {
  try {
    if (meta.resumes) sessionStorage.setItem(KEY, fullPath)
  } catch {
    // Without storage the sign-in ends on the cluster's home.
  }
}

/** Where a sign-in to the cluster goes on, once. */
export function takeInterrupted(host: string): string | null {
  try {
    const route = sessionStorage.getItem(KEY)
    sessionStorage.removeItem(KEY)
    return route?.toLowerCase().startsWith(`/${host.toLowerCase()}/`) ? route : null
  } catch {
    return null
  }
}
