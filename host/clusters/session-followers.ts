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

/** How long a removal can be undone: longer than the five seconds for which the pages offer it. */
export const UNDO_MS = 10_000

/** Tells the services what happens to sessions. What can't be restored waits until the removal can't be undone. */
export function createSessionFollowers(followers: readonly SessionFollower[]): VaultHooks & { stop(): void } {
  const leaving = new Map<string, { by: SavedUser; timer: NodeJS.Timeout }>()

  const stay = (host: string): void => {
    clearTimeout(leaving.get(host)?.timer)
    leaving.delete(host)
  }
  const forget = (host: string): void => {
    stay(host)
    for (const follower of followers) follower.forget?.(host)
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
      if (!how.forget) return
      stay(host)
      leaving.set(host, { by, timer: setTimeout(forget, UNDO_MS, host) })
    },
    /** The application ends, and with it every chance to undo. */
    stop: () => [...leaving.keys()].forEach(forget),
  }
}
