import type { ActionRecord, Position, WireEntry } from '../../model/records'
import { isWire } from '../../model/wires'

export type Positions = Map<string, Position>
type Placed = ActionRecord & { readonly position: Position }

/** How far a wire's beginning lies below its end, as it is drawn now. */
export type WireDrop = (wire: WireEntry, target: ActionRecord) => number

const inOrder = (blocks: readonly ActionRecord[], axis: 0 | 1): Placed[] =>
  blocks.filter((block): block is Placed => Boolean(block.position)).sort((a, b) => a.position[axis] - b.position[axis])

/** Aligns blocks in a column: each keeps its height and comes under the topmost one. */
export function alignVertically(blocks: readonly ActionRecord[]): Positions {
  const column = inOrder(blocks, 0)
  return new Map(column.map(({ _meta, position }) => [_meta.guid, [position[0], column[0]!.position[1]]]))
}

/** Aligns blocks in a row. From left to right, each moves up or down until the wire from the one before it is level. */
export function alignHorizontally(blocks: readonly ActionRecord[], dropOf: WireDrop): Positions {
  const positions: Positions = new Map()
  let before: { guid: string; top: number; moved: number } | undefined
  for (const block of inOrder(blocks, 1)) {
    const {
      _meta,
      in_pins,
      position: [drawn, left],
    } = block
    let top = drawn
    if (before && !in_pins.length) ({ top } = before)
    const wire = in_pins.filter(isWire).find(({ action_guid }) => action_guid === before?.guid)
    // The wire's drop is taken from the drawing, in which the block before hasn't moved yet.
    if (before && wire) top += dropOf(wire, block) + before.moved
    positions.set(_meta.guid, [top, left])
    before = { guid: _meta.guid, top, moved: top - drawn }
  }
  return positions
}
