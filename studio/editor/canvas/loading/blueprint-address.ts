import { isGuid } from '#libs/blueprint-guid'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { guidOfShortId } from '#core/blueprints/short-ids'
import { readPreference, writePreference } from '#core/window/preferences'

/** Storage key of the guid for a short id. Most addresses hold a short id, which only the cluster can resolve. */
const shortIdKey = (host: string, id: string) => scopedStorageKey(host, `blueprint-guid:${id}`)

/** The guid of the blueprint that an address names; empty for a short id that this device doesn't know yet. */
export const guidInAddress = (host: string, name: string): string =>
  isGuid(name) ? name : (guidOfShortId(name) ?? readPreference(shortIdKey(host, name)) ?? '')

export const noteGuid = (host: string, shortId: string, guid: string): void =>
  writePreference(shortIdKey(host, shortId), guid)
