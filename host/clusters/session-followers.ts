import type { VaultHooks } from './vault'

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
  const leaving = new Map<string, NodeJS.Timeout>()

  const forget = (host: string): void => {
    clearTimeout(leaving.get(host))
    leaving.delete(host)
    for (const follower of followers) follower.forget?.(host)
  }

  return {
    async onSave(named) {
      const host = named.toLowerCase()
      clearTimeout(leaving.get(host))
      leaving.delete(host)
      await Promise.all(followers.map((follower) => follower.saved?.(host)))
    },
    onRemove(named, how) {
      const host = named.toLowerCase()
      for (const follower of followers) follower.removed?.(host)
      if (!how.forget) return
      clearTimeout(leaving.get(host))
      leaving.set(host, setTimeout(forget, UNDO_MS, host))
    },
    /** The application ends, and with it every chance to undo. */
    stop: () => [...leaving.keys()].forEach(forget),
  }
}
