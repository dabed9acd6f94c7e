import { isSameUser, type SavedUser, type VaultHooks } from './vault'

/** A service that works with a cluster's session. Hosts come in lower case. */
export interface SessionFollower {
  /** The cluster has other credentials now. The page that signed in waits for what is answered. */
  saved?(host: string): void | Promise<void>
  /** The session is gone: whatever used it stops at once. */
  removed?(host: string): void
  /** The operator signed out, and what this service keeps of the cluster goes for good. */
  forget?(host: string): void
}

/** How long a removal can be undone: by the pages, which offer it for a moment, or by signing in again. */
export const UNDO_MS = 60_000
/** How long a sign-in may take that was begun in that time: a password has to be found, and clusters can be slow. */
const SIGN_IN_MS = 60 * 60_000

export interface SessionHooks extends VaultHooks {
  /** Somebody begins to sign in to the cluster. Who it is turns out later. */
  awaitUser(host: string): void
  /** They have given that up. */
  awaitNobody(host: string): void
  /** The application ends, and with it every chance to undo. */
  stop(): void
}

/** Tells the services what happens to sessions. What can't be restored waits until nobody can come back for it. */
export function createSessionFollowers(followers: readonly SessionFollower[]): SessionHooks {
  const leaving = new Map<string, { by: SavedUser; timer: NodeJS.Timeout }>()

  const stay = (host: string): void => {
    clearTimeout(leaving.get(host)?.timer)
    leaving.delete(host)
  }
  const forget = (host: string): void => {
    stay(host)
    for (const follower of followers) follower.forget?.(host)
  }
  const forgetAfter = (ms: number, host: string, by = leaving.get(host)?.by): void => {
    if (!by) return
    stay(host)
    leaving.set(host, { by, timer: setTimeout(forget, ms, host) })
  }

  return {
    beforeSave(named, by) {
      const host = named.toLowerCase()
      const left = leaving.get(host)
      // Somebody else takes nothing back, and would hide what is still to go.
      if (left && !isSameUser(left.by, by)) forget(host)
    },
    async onSave(named) {
      const host = named.toLowerCase()
      stay(host)
      await Promise.all(followers.map((follower) => follower.saved?.(host)))
    },
    onRemove(named, by, how) {
      const host = named.toLowerCase()
      for (const follower of followers) follower.removed?.(host)
      if (how.forget) forgetAfter(UNDO_MS, host, by)
    },
    awaitUser: (host) => forgetAfter(SIGN_IN_MS, host),
    awaitNobody: (host) => forgetAfter(UNDO_MS, host),
    stop: () => [...leaving.keys()].forEach(forget),
  }
}
