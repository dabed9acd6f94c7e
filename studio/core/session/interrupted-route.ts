import { isObject } from '#libs/values'

// The key of the page that a sign-in interrupts. Session storage keeps it while the window's address changes.
const KEY = 'studio_signin_interrupted'

/** Notes the interrupted page for `username` alone, or without one for whoever signs in. */
export function leaveInterrupted(route: string, username?: string): void {
  try {
    sessionStorage.setItem(KEY, JSON.stringify({ route, username }))
  } catch {
    // Without storage the sign-in ends on the cluster's home.
  }
}

/** The page on which a sign-in to the cluster goes on. It is handed out only once. */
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
