import { isObject } from '#libs/values'
import type { UserRecord } from './auth'
import { scopedStorageKey } from '../window/scoped-storage'
import { readPreference, writePreference } from '../window/preferences'

const keyOf = (host: string): string => scopedStorageKey(host.toLowerCase(), 'last-user')

/** The last user of each cluster, for a window that opens while the cluster doesn't answer. */
export const LastUsers = {
  /** Keeps only the name and the rights: nothing else of the record belongs on the disk. */
  note(host: string, { username, firstname, lastname, settings, scope, extended_scope, _meta }: UserRecord): void {
    const rights = Array.isArray(settings) ? settings.filter(({ value }) => value === 'on') : undefined
    const user = { username, firstname, lastname, settings: rights, scope, extended_scope, _meta }
    writePreference(keyOf(host), JSON.stringify(user))
  },

  find(host: string): UserRecord | null {
    try {
      const user: unknown = JSON.parse(readPreference(keyOf(host)) ?? 'null')
      return isObject(user) ? (user as UserRecord) : null
    } catch {
      return null
    }
  },

  forget: (host: string): void => writePreference(keyOf(host), ''),
}
