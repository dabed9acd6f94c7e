import type { Foundation } from '../../ground/foundation'
import { getPinsAtAction } from '../../model/pins'
import type { ActionRecord, Side } from '../../model/records'
import {
  entriesOf,
  hasWire,
  idOf,
  joinedFirstTo,
  joinedTo,
  opposite,
  partedFrom,
  wiredGuids,
  withoutWiresTo,
} from '../../model/wires'
import type { Journal } from '../journal/journal'

export interface SavedEndsOptions extends Pick<Foundation, 'blocks' | 'types'> {
  journal: Pick<Journal, 'savePoint'>
}

/**
 * A wire stands on two blocks, which two people may save. Once a block is reset, its saved ends and those of its
 * neighbours can differ: then that of the block saved last counts. This gives the reset block the wires that are saved
 * so at its neighbours, which are those that it is wired to and `others`.
 */
export const createSavedEnds = ({ blocks, journal, types }: SavedEndsOptions) =>
  function withSavedEnds(block: ActionRecord, others: Iterable<string>): ActionRecord {
    if (block.is_removed) return block
    const { savedCopy, turnOf } = journal.savePoint
    const definition = types.types[block.type]
    const age = turnOf(block._meta.guid)

    function withEndsOf(other: ActionRecord, next: ActionRecord): ActionRecord {
      const { guid } = other._meta
      const saved = savedCopy(guid)
      if (!saved || turnOf(guid) < age) return next
      const savedWires = (side: Side) => {
        const end = opposite(side)
        const pins = definition && getPinsAtAction(end, { block, definition, coreVersion: 0, active: true })
        // The pin may have gone with the reset.
        const hasPin = (id?: string) => !pins || pins.some((pin) => String(pin.id) === id)
        return entriesOf(other, side).filter((wire) => hasWire(saved, side, wire) && hasPin(idOf(wire, end)))
      }
      const drawn = { ...other, in_pins: savedWires('in'), out_pins: savedWires('out') }
      if (turnOf(guid) === age) return joinedTo(drawn, next)
      // A wire that is cut there, but not yet saved so, is no cut.
      const uncut = {
        ...other,
        in_pins: [...other.in_pins, ...saved.in_pins],
        out_pins: [...other.out_pins, ...saved.out_pins],
      }
      return joinedFirstTo(drawn, partedFrom(uncut, next))
    }

    const neighbours = [...new Set([...wiredGuids(block), ...others])]
    const standing = neighbours.flatMap((guid) => blocks.records.get(guid) ?? []).filter((other) => !other.is_removed)
    const left = new Set(standing.map(({ _meta }) => _meta.guid))
    const gone = new Set(neighbours.filter((guid) => !left.has(guid)))
    return standing
      .toSorted((one, other) => turnOf(one._meta.guid) - turnOf(other._meta.guid))
      .reduce((next, other) => withEndsOf(other, next), withoutWiresTo(gone, block))
  }

export type WithSavedEnds = ReturnType<typeof createSavedEnds>
