import { Auth } from '#core/session/auth'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { isObject } from '#libs/values'
import type { Request } from '../monitoring/cluster-stats'

/** The rights that the cluster can give back to an account that took its own Cluster Admin away. */
export interface RestorePlan {
  available: true
  /** The number of days that the change may lie back. */
  window_days?: number
  /** The change that would be undone; `executed` is in milliseconds. */
  revision?: { by?: string; executed?: number }
  restores?: {
    settings_regained?: string[]
    scopes_regained?: string[]
    settings_dropped?: string[]
    scopes_dropped?: string[]
    /** The history doesn't hold the whole list before the change ... */
    settings_incomplete?: boolean
    scopes_incomplete?: boolean
    /** ... and yet the undo writes it. */
    writes_settings?: boolean
    writes_scopes?: boolean
  }
}

const isAvailable = (answer: unknown): answer is RestorePlan => isObject(answer) && answer.available === true

/** Asks for the plan once, and keeps the answer for the account, even if there is no plan. */
export function createRestorePlanStore(request: Request, account: () => unknown) {
  let held: { account: unknown; plan: Promise<RestorePlan | null> } | null = null

  const store = {
    load: () => (held && held.account === account() ? held.plan : store.reload()),
    reload(): Promise<RestorePlan | null> {
      const plan = request('GET', 'users/me/restore-settings').then(
        (answer) => (isAvailable(answer) ? answer : null),
        () => null,
      )
      held = { account: account(), plan }
      return plan
    },
    invalidate(): void {
      held = null
    },
  }
  return store
}

/** The window's one plan, shared by the page and its card. */
export const restorePlanStore = createRestorePlanStore(ClusterSocket.request, () => Auth.access_token)
