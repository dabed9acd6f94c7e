import { Auth, type UserRecord } from '#core/session/auth'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { rememberCluster } from '#core/window/desktop'
import { SessionStore } from '#core/session/session-store'
import { routeHostFromPath } from './sign-in-texts'

/** Pages that sign in by themselves: with a token of their address, or of the page that frames them. */
const SIGNS_IN_ALONE =
  /\/access_token\/|[?&](access_token|code|error)=|^\/oauth\/|\/blueprints\/view\/canvas|embed=preview/

/** A sign-in with a token that was handed to the window, not with that of the saved session. */
let handed: Promise<unknown> = Promise.resolve()
let asked: { token: string | null; user: Promise<UserRecord> } | null = null

/**
 * Signs in while the pages' code is still being read: with the token that the window has, else with the session saved
 * for the cluster in its address. Failures are left to the sign-in page.
 */
export async function resumeSession(address = location.pathname + location.search): Promise<boolean> {
  const host = routeHostFromPath(address)
  if (!host || SIGNS_IN_ALONE.test(address)) return false
  const [left, session] = await Promise.all([Auth.findToken(host), SessionStore.get(host).catch(() => null)])
  const token = left ?? session?.token
  if (!token || Auth.access_token !== null) return false
  ClusterRest.customHost = host
  Auth.setAccesstoken(token, host)
  const own = (asked = { token: Auth.access_token, user: Auth.getUser() })
  if (token !== session?.token) handed = own.user.catch(() => {})
  return own.user.then(
    () => {
      if (asked === own) asked = null
      void rememberCluster(host, Date.now())
      return true
    },
    () => false,
  )
}

/** Asks who the window's token belongs to, unless that question is on its way. */
export function getSignedInUser(): Promise<UserRecord> {
  const early = asked?.token === Auth.access_token ? asked?.user : null
  asked = null
  return early ?? Auth.getUser()
}

/** The longest time that a page waits for its first questions to the cluster. */
const QUICK_MS = 200
let first: Promise<unknown> = Promise.resolve()

export function askFirst(questions: Promise<unknown>): void {
  first = questions
}

/** Waits a moment for the first questions to the cluster: they would be held up while the page is being built. */
export const untilAsked = (): Promise<unknown> =>
  Promise.race([first, new Promise((resolve) => setTimeout(resolve, QUICK_MS))])

/** Signs in with a token that the window's address hands over. When that fails, the sign-in page goes on. */
export function signInHanded(token: string, host?: string): void {
  Auth.setAccesstoken(token, host)
  handed = Auth.getUser().catch(() => {})
}

/** Waits for a sign-in with a handed token. A saved session that came first would make the window somebody else's. */
export const untilHandedIn = (): Promise<unknown> => handed
