import { ClusterRest } from '#core/cluster/cluster-rest'
import { readPreference, writePreference } from '#core/window/preferences'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { textOf } from '#libs/values'

/** The user behind an author. An agent writes under its user's name with an addition. */
const userOf = (author: string): string => author.split(' - ', 1)[0]!

/**
 * Names of people by username, which is all that a block has of its authors. Only people met here are known, or on an
 * earlier page of this device.
 */
export function createPeople() {
  const names = new Map<string, string>()
  const keyOf = (username: string) => scopedStorageKey(ClusterRest.customHost, `name-of:${username}`)
  const known = (username: string) => names.get(username) ?? readPreference(keyOf(username))
  return {
    meet({ username, firstname, lastname }: Readonly<Record<string, unknown>>): void {
      const name = [firstname, lastname].map(textOf).filter(Boolean).join(' ')
      if (!name || names.get(textOf(username)) === name) return
      names.set(textOf(username), name)
      writePreference(keyOf(textOf(username)), name)
    },
    /** The name of an author. The addition of an agent stays. */
    nameOf(author: string): string {
      const user = userOf(author)
      return (known(user) ?? user) + author.slice(user.length)
    },
    /** Those of the authors who are known, for a window that may not have met them. */
    introduce(authors: readonly string[]): { username: string; firstname: string }[] {
      const users = new Set(authors.map(userOf))
      return [...users].flatMap((username) => {
        const name = known(username)
        return name ? { username, firstname: name } : []
      })
    },
  }
}

export type People = ReturnType<typeof createPeople>
