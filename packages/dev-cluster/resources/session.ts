/*
 * Answers what a window needs to know about the cluster and the signed-in user. Most answers are
 * read from the store or the profile, while `played` holds state that can be changed to act out a
 * situation, such as an offered restore plan.
 */
import { ApiError } from '../errors'
import { merge } from '../merge'
import { scopesOf } from '../rights'
import { recordIn, type Resource } from '../routes'
import { nodeSettingsOf } from './node-settings'

export interface Usergroup {
  name: string
  scope?: string[]
  user_guids: string[]
}

/** Who is signed in, and what a window asks before it shows anything. */
export const session: Resource = (cluster) => {
  const { profile, store, played } = cluster
  const groups = store.collection<Usergroup>('usergroups')
  const methods = store.collection<{ user_guid: string; type: string }>('twofactorauth')

  return {
    'GET info': ({ ip }) => {
      const { cluster_color } = nodeSettingsOf(store)
      return merge({ ...profile.info, host: profile.host, cluster_color, ip }, played.info)
    },
    'GET users/me': ({ user }) => user,
    'GET auth/token': ({ user }) => ({
      scopes: scopesOf(
        user,
        groups.all().filter((group) => group.user_guids.includes(user._meta.guid)),
      ),
    }),
    'GET twofactorauth': ({ user }) => methods.all().filter((method) => method.user_guid === user._meta.guid),
    'GET users/me/restore-settings': () => played.restorePlan.plan ?? { available: false },
    'POST users/me/restore-settings': (call) => {
      const { plan, refuse } = played.restorePlan
      const asked = recordIn(call).revision_executed
      // Without a plan the revision counts as 0, so asking for 3 gives RESTORE_PLAN_CHANGED and
      // asking for 0 gives ALREADY_CLUSTER_ADMIN. A `refuse` reason goes before both.
      const offered = (plan as { revision?: { executed?: unknown } } | undefined)?.revision?.executed ?? 0
      const reason = refuse ?? (asked === offered ? undefined : 'RESTORE_PLAN_CHANGED')
      if (!plan || reason) throw new ApiError('RESTORE_REFUSED', { reason: reason ?? 'ALREADY_CLUSTER_ADMIN' }, 409)
      // The plan is used up: a second request is refused, and the offer reads as not available.
      played.restorePlan = {}
      return {}
    },
    'POST feedback': () => ({}),
  }
}
