import type { Item, Wire } from './tree'

const GAP = 96
const CENTRE = 50_000

/** Blocks without a place get one beside a neighbour that has one, or else below everything. */
export function withFirstPlaces<T extends Item>(
  items: readonly T[],
  wires: readonly Wire[],
  placeless: ReadonlySet<string>,
): T[] {
  const sizes = new Map(items.map((item) => [item.guid, item]))
  const placed = new Map(items.filter(({ guid }) => !placeless.has(guid)).map((item) => [item.guid, item]))
  const wiresAt = new Map<string, Wire[]>()
  for (const wire of wires) {
    for (const guid of [wire.from, wire.to]) wiresAt.set(guid, [...(wiresAt.get(guid) ?? []), wire])
  }
  const corner = [...placed.values()].reduce(
    (all, { top, left, height }) => ({ top: Math.max(all.top, top + height + GAP), left: Math.min(all.left, left) }),
    placed.size > 0 ? { top: -Infinity, left: Infinity } : { top: CENTRE, left: CENTRE },
  )

  function placeNeighbours(guid: string): void {
    const next = [guid]
    for (const at of next) {
      const { top, left, width } = placed.get(at)!
      for (const { from, to } of wiresAt.get(at) ?? []) {
        const other = from === at ? to : from
        const item = sizes.get(other)
        if (!item || placed.has(other)) continue
        placed.set(other, { ...item, top, left: from === at ? left + width + GAP : left - item.width - GAP })
        next.push(other)
      }
    }
  }

  for (const guid of Array.from(placed.keys())) placeNeighbours(guid)
  for (const guid of placeless) {
    if (placed.has(guid)) continue
    placed.set(guid, { ...sizes.get(guid)!, ...corner })
    placeNeighbours(guid)
  }
  return items.map(({ guid }) => placed.get(guid)!)
}
