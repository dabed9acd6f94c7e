import { ClusterRest } from '#core/cluster/cluster-rest'
import { readPreference, writePreference } from '#core/window/preferences'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { textOf } from '#libs/values'

/**
 * Names of people by username, which is all that a block has of its authors. Only people met here are known, or on an
 * earlier page of this device.
 */
export function createPeople() {
  const names = new Map<string, string>()
  const keyOf = (username: string) => scopedStorageKey(ClusterRest.customHost, `name-of:${username}`)
  return {
    meet({ username, firstname, lastname }: Readonly<Record<string, unknown>>): void {
      const name = [firstname, lastname].map(textOf).filter(Boolean).join(' ')
      if (!name || names.get(textOf(username)) === name) return
      names.set(textOf(username), name)
      writePreference(keyOf(textOf(username)), name)
    },
    /** The name of an author. An agent writes under its user's name with an addition, which stays. */
    nameOf: (username: string): string =>
      username.replace(/^.+?(?= - |$)/, (user) => names.get(user) ?? readPreference(keyOf(user)) ?? user),
  }
}

export type People = ReturnType<typeof createPeople>
