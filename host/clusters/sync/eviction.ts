import type { CacheEntry } from '../cache/blueprint-cache'

/** The copies that have to go until the rest fits: those first that were opened longest ago, or never. */
export function selectForEviction({
  entries,
  capBytes,
  protectedGuids,
}: {
  entries: readonly CacheEntry[]
  capBytes: number
  protectedGuids: readonly string[]
}): string[] {
  let total = entries.reduce((sum, { bytes }) => sum + bytes, 0)
  const chosen: string[] = []
  for (const { guid, bytes } of entries.toSorted((a, b) => a.lastOpened - b.lastOpened)) {
    if (total <= capBytes) break
    if (protectedGuids.includes(guid)) continue
    chosen.push(guid)
    total -= bytes
  }
  return chosen
}
