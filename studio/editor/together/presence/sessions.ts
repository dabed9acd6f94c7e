import { isObject, textOf } from '#libs/values'
import { computed, shallowReactive, toRaw } from 'vue'
import { createListeners } from '../../ground/listeners'
import type { People } from '../../ground/people'

/** One editor window on the blueprint, this one included. */
export interface PresenceSession {
  readonly websocket_id: string
  readonly user_guid: string
  readonly name: string
  readonly firstname: string
  readonly lastname: string
  readonly username: string
  /** Whether an agent drives that window. */
  readonly agent: boolean
  /** Red, green and blue, as in "138, 144, 153". */
  readonly color: string
  readonly backgroundColor: string
}

export type Fields = Readonly<Record<string, unknown>>

export interface SessionsOptions {
  colorOf(userGuid: string): string
  people: Pick<People, 'meet'>
  /** The time in milliseconds. */
  clock(): number
}

/** A silent window counts as gone after this time. It sends a sign of life every 15 seconds. */
const GONE_AFTER_MS = 30_000
const LISTED_FOR_S = 900

/**
 * Knows which windows are on the blueprint. Everything that is known of a window ends with its session: others who keep
 * data about it hear of that by `onGone`.
 */
export function createSessions({ colorOf, people, clock }: SessionsOptions) {
  const activeSessions = shallowReactive(new Map<string, PresenceSession>())
  const known = toRaw(activeSessions)
  const gone = createListeners<[websocketId: string]>()
  /** The time of each window's last message. It changes all the time and isn't shown, so it isn't reactive. */
  const lastSeen = new Map<string, number>()
  /** The time at which the cluster last heard of each window, by the cluster's clock. */
  const listed = new Map<string, unknown>()

  function sessionOf(websocket_id: string, person: Fields, agent: boolean): PresenceSession {
    const [user_guid, firstname, lastname, username] = ['user_guid', 'firstname', 'lastname', 'username'].map((field) =>
      textOf(person[field]),
    ) as [string, string, string, string]
    const name = firstname ? `${firstname} ${lastname}`.trim() : username || textOf(person.name) || 'Unknown'
    const color = colorOf(user_guid)
    const backgroundColor = `linear-gradient(var(--primary-block-header-gradient)), rgba(${color}, 0.98)`
    return { websocket_id, user_guid, name, firstname, lastname, username, agent, color, backgroundColor }
  }

  /** Notes a sign of life. Answers the window's session, or undefined if its user isn't known. */
  function see(id: string, person: Fields, agent = known.get(id)?.agent ?? false): PresenceSession | undefined {
    const session = known.get(id)
    if (!session && !person.user_guid) return undefined
    if (!session) people.meet(person)
    lastSeen.set(id, clock())
    if (session?.agent === agent) return session
    const changed = session ? { ...session, agent } : sessionOf(id, person, agent)
    activeSessions.set(id, changed)
    return changed
  }

  function drop(id: string): void {
    lastSeen.delete(id)
    if (activeSessions.delete(id)) gone.tell(id)
  }

  return {
    activeSessions: activeSessions as ReadonlyMap<string, PresenceSession>,
    activeUsersList: computed(() => [...activeSessions.values()]),
    has: (id: string | undefined): boolean => id !== undefined && known.has(id),
    get count(): number {
      return known.size
    },
    see,
    drop,

    /** Takes the cluster's list of windows. Only those count of which it has heard since the last list. */
    takeList(members: unknown, isOwn: (id: string) => boolean): void {
      for (const member of Array.isArray(members) ? members : []) {
        if (!isObject(member) || !isObject(member._meta)) continue
        const [id, { updated }] = [textOf(member.websocket_id), member._meta]
        const isNews = listed.get(id) !== updated && Number(updated) >= clock() / 1000 - LISTED_FOR_S
        listed.set(id, updated)
        if (id && isNews && !isOwn(id)) see(id, member)
      }
    },

    cleanupStaleSessions(own: string | undefined): void {
      const since = clock() - GONE_AFTER_MS
      for (const [id, seen] of Array.from(lastSeen)) if (id !== own && seen < since) drop(id)
    },

    /**
     * Moves the session of this window to a new connection. All others are dropped until they are heard again, since
     * some may have left unnoticed.
     */
    reconnect(from: string, to: string): void {
      const session = known.get(from)
      for (const id of Array.from(known.keys())) {
        drop(id)
        listed.delete(id)
      }
      if (!session) return
      activeSessions.set(to, { ...session, websocket_id: to })
      lastSeen.set(to, clock())
    },

    onGone: gone.add,
  }
}

export type Sessions = ReturnType<typeof createSessions>
