import { ClusterRest } from '#core/cluster/cluster-rest'
import { scopedStorageKey } from '#core/window/scoped-storage'
import type { Lifetime } from '#core/events/lifetime'
import { isObject } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import type { News } from './colleague-news'
import type { ReturnedWork } from './returned-work'

type UnreadNewsOptions = Pick<Foundation, 'state' | 'username'> & {
  lifetime: Pick<Lifetime, 'after'>
  returned: Pick<ReturnedWork, 'isShown'>
}
type Told = readonly [guid: string, news: News]

/** So long a notice stands before it counts as read. */
export const READ_MS = 5000

/** That a colleague has saved the operator's work costs nothing, and is told once. */
const isToldAgain = ([, { kind, was }]: Told): boolean => kind !== 'saved' || Boolean(was)

/** Remembers what the operator hasn't had the time to read, as the page may end before: the next one tells it again. */
export function createUnreadNews({ state, username, lifetime, returned }: UnreadNewsOptions) {
  /** Of each block the newest. */
  const unread = new Map<string, News>()
  /** With which the last page has ended. */
  let left: readonly Told[] | undefined
  const [host, user] = [ClusterRest.customHost, username()]
  const key = () => scopedStorageKey(host, `bp_unread_${user}_${state.blueprint?._meta.guid}`)

  function recall(): readonly Told[] {
    try {
      const stored: unknown = JSON.parse(localStorage.getItem(key()) ?? '[]')
      const isTold = (row: unknown): row is Told => Array.isArray(row) && isObject(row[1])
      return Array.isArray(stored) ? stored.filter(isTold) : []
    } catch {
      return []
    }
  }

  function remember(): void {
    left ??= recall()
    try {
      localStorage.setItem(key(), JSON.stringify([...left, ...unread].filter(isToldAgain)))
    } catch {
      // Without room on this device the next page doesn't know it.
    }
  }

  return {
    /** A notice tells this from now on, or will within `ms`. */
    note(told: readonly Told[], ms = READ_MS): void {
      if (!told.length) return
      for (const [guid, news] of told) unread.set(guid, news)
      remember()
      lifetime.after(ms, () => {
        for (const [guid, news] of told) if (unread.get(guid) === news) unread.delete(guid)
        remember()
      })
    },

    /** Answers, once, what the last page has left unread. Null: this page has told something of the block already. */
    takeLeft(): ReadonlyMap<string, News | null> {
      const found = new Map<string, News | null>()
      for (const [guid, news] of left ?? recall()) {
        const isBack = news.was !== undefined && returned.isShown(guid, news.was)
        // What a colleague has to hear of it was told them then.
        if (!isBack) found.set(guid, { ...news, tells: undefined })
      }
      for (const guid of unread.keys()) found.set(guid, null)
      left = []
      return found
    },
  }
}

export type UnreadNews = ReturnType<typeof createUnreadNews>
