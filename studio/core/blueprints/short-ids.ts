import { textOf } from '#libs/values'

/** The guids behind the short ids that this window has shown. Without a connection nothing else knows them. */
const guids = new Map<string, string>()

/** The name of a blueprint in an address: its short id, or its guid if it has none. */
export function addressName(shortId: unknown, guid: string): string {
  const name = textOf(shortId)
  if (name) guids.set(name, guid)
  return name || guid
}

export const guidOfShortId = (name: string): string | undefined => guids.get(name)

/** The name of a block in an address: the beginning of its guid. */
export const blockInAddress = (guid: string): string => guid.slice(0, 8)

/** Where a blueprint's canvas opens at a block. `more` comes to the query. */
export function blockAddress(host: string, blueprint: string, guid: string, more: Record<string, string> = {}): string {
  const query = new URLSearchParams({ a: blockInAddress(guid), ...more })
  return `/${host}/blueprints/view/${encodeURIComponent(blueprint.toWellFormed())}?${query}`
}
