import type { BlueprintListing } from './cluster-client'

// The tiers in which blueprints are synced. The newest are mostly other people's, so the operator's own come first.
export const TIER_OPEN = 0
export const TIER_MINE = 1
export const TIER_RECENT = 2
export const TIER_TAIL = 3

/** Counted from the newest blueprint, so that a cluster that was quiet for a year has recent ones too. */
export const RECENT_WINDOW_SECONDS = 90 * 86_400

export interface QueueEntry {
  guid: string
  tier: number
}

/** The time at which the newest blueprint was saved, in seconds. */
export const newestOf = (blueprints: readonly BlueprintListing[]): number =>
  blueprints.reduce((newest, { updated }) => (typeof updated === 'number' && updated > newest ? updated : newest), 0)

export function buildQueue({
  blueprints,
  currentUser,
  openGuids,
}: {
  blueprints: readonly BlueprintListing[]
  currentUser: string | null
  openGuids: readonly string[]
}): QueueEntry[] {
  const newest = newestOf(blueprints)
  const tierOf = ({ guid, createdByName, updated = 0 }: BlueprintListing): number => {
    if (openGuids.includes(guid)) return TIER_OPEN
    if (currentUser && createdByName === currentUser) return TIER_MINE
    return updated >= newest - RECENT_WINDOW_SECONDS ? TIER_RECENT : TIER_TAIL
  }
  return blueprints
    .map((listing) => ({ guid: listing.guid, tier: tierOf(listing), updated: listing.updated ?? 0 }))
    .toSorted((a, b) => a.tier - b.tier || b.updated - a.updated)
    .map(({ guid, tier }) => ({ guid, tier }))
}

/** The queue with that blueprint in front, if it waits there. */
export function promote(queue: readonly QueueEntry[], guid: string): QueueEntry[] {
  const others = queue.filter((entry) => entry.guid !== guid)
  return others.length < queue.length ? [{ guid, tier: TIER_OPEN }, ...others] : others
}
