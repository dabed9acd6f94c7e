import { isObject } from '#libs/values'
import type { JsonFile } from '../lib/json-file'
import { isSameUser, type SavedUser, type VaultHooks } from './vault'

/** A service that works with a cluster's session. Hosts come in lower case. */
export interface SessionFollower {
  /** The cluster has other credentials now. The page that signed in waits for what is answered. */
  saved?(host: string): void | Promise<void>
  /** The session is gone: whatever used it stops at once. */
  removed?(host: string): void
  /** The operator signed out, and what this service keeps of theirs on the cluster goes for good. */
  forget?(host: string, by: SavedUser): void
}

/** Who has signed out of which cluster, and can still come back. */
export type Leavers = Record<string, SavedUser>

export const areLeavers = (value: unknown): value is Leavers => isObject(value) && Object.values(value).every(isObject)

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

/**
 * Tells the services what happens to sessions. What can't be restored waits until nobody can come back for it. `kept`
 * outlives a studio that is killed meanwhile: the next start gives the user the same time once more.
 */
export function createSessionFollowers(
  followers: readonly SessionFollower[],
  { kept, hasSession }: { kept: JsonFile<Leavers>; hasSession(host: string): boolean },
): SessionHooks {
  const leaving = new Map<string, { by: SavedUser; timer: NodeJS.Timeout }>()
  const keep = (): void => {
    const leavers = Object.fromEntries([...leaving].map(([host, { by }]) => [host, by]))
    // On a full disk, too, nobody may stay in it who has come back.
    if (!kept.write(leavers)) kept.writeInPlace(leavers)
  }

  const stay = (host: string): void => {
    clearTimeout(leaving.get(host)?.timer)
    if (leaving.delete(host)) keep()
  }
  const forget = (host: string): void => {
    const { by } = leaving.get(host)!
    for (const follower of followers) follower.forget?.(host, by)
    // Last: a studio that is killed before this goes on with it at its next start.
    stay(host)
  }
  const forgetAfter = (ms: number, host: string, by = leaving.get(host)?.by): void => {
    if (!by) return
    clearTimeout(leaving.get(host)?.timer)
    leaving.set(host, { by, timer: setTimeout(forget, ms, host) })
  }

  const before = Object.entries(kept.read() ?? {})
  // Where there is a session, somebody has signed in since.
  for (const [host, by] of before) if (!hasSession(host)) forgetAfter(UNDO_MS, host, by)
  if (leaving.size < before.length) keep()

  return {
    beforeSave(named, by) {
      const host = named.toLowerCase()
      const left = leaving.get(host)
      if (!left) return
      // Somebody else takes nothing back, and would hide what is still to go.
      if (isSameUser(left.by, by)) stay(host)
      else forget(host)
    },
    async onSave(named) {
      const host = named.toLowerCase()
      stay(host)
      await Promise.all(followers.map((follower) => follower.saved?.(host)))
    },
    onRemove(named, by, how) {
      const host = named.toLowerCase()
      for (const follower of followers) follower.removed?.(host)
      // Without a session nobody knows who signs out: what is there may be somebody else's, whose session merely ended.
      if (!how.forget || !(by.user || by.username)) return
      forgetAfter(UNDO_MS, host, by)
      keep()
    },
    awaitUser: (host) => forgetAfter(SIGN_IN_MS, host),
    awaitNobody: (host) => forgetAfter(UNDO_MS, host),
    stop: () => [...leaving.keys()].forEach(forget),
  }
}
