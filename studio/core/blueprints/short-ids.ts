import { textOf } from '#libs/values'

/** The guids behind the short ids that this window has shown: without its cluster nobody else could tell. */
const guids = new Map<string, string>()

/** What an address calls a blueprint. */
export function addressName(shortId: unknown, guid: string): string {
  const name = textOf(shortId)
  if (name) guids.set(name, guid)
  return name || guid
}

export const guidOfShortId = (name: string): string | undefined => guids.get(name)
