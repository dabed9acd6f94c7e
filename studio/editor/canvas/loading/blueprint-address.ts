import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { isGuid } from '#libs/blueprint-guid'
import { isObject } from '#libs/values'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { guidOfShortId } from '#core/blueprints/short-ids'
import { readPreference, writePreference } from '#core/window/preferences'

/** Storage key of the guid for a short id. Most addresses hold a short id, which only the cluster can resolve. */
const shortIdKey = (host: string, id: string) => scopedStorageKey(host, `blueprint-guid:${id}`)

/** The guid of the blueprint that an address names; empty for a short id that this device doesn't know yet. */
export const guidOf = (host: string, name: string): string =>
  isGuid(name) ? name : (guidOfShortId(name) ?? readPreference(shortIdKey(host, name)) ?? '')

export const noteGuid = (host: string, shortId: string, guid: string): void =>
  writePreference(shortIdKey(host, shortId), guid)

/** Whether a broadcast is about an edit. On the same channel colleagues also say that they come and go. */
export const isEdit = ({ event }: BroadcastMessage): boolean => event?.endsWith('unsaved') ?? false

/** The blocks that an edit is about, and whether the cluster still has them. */
export function blocksIn({ message }: BroadcastMessage): { guid: string; isGone: boolean }[] {
  return [message].flat().flatMap((change) => {
    const block = isObject(change) && isObject(change.data) ? change.data._meta : null
    if (!isObject(block) || typeof block.guid !== 'string') return []
    return { guid: block.guid, isGone: isObject(change) && change.method === 'removed' }
  })
}
