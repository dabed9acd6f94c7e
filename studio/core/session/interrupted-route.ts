import { isObject } from '#libs/values'

// The page that a sign-in interrupts, across the change of address.
const KEY = 'studio_signin_interrupted'

/** `username`: whose page it was, and nobody else is led there. Without one it is for whoever signs in. */
export function leaveInterrupted(route: string, username?: string): void {
  try {
    sessionStorage.setItem(KEY, JSON.stringify({ route, username }))
  } catch {
    // Without storage the sign-in ends on the cluster's home.
  }
}

/** Where a sign-in to the cluster goes on, once. */
export function takeInterrupted(host: string, username?: string): string | null {
  try {
    const left: unknown = JSON.parse(sessionStorage.getItem(KEY) ?? 'null')
    sessionStorage.removeItem(KEY)
    if (!isObject(left) || (left.username && left.username !== username)) return null
    const route = String(left.route)
    return route.toLowerCase().startsWith(`/${host.toLowerCase()}/`) ? route : null
  } catch {
    return null
  }
}
