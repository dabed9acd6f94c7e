import type { Foundation } from '../../ground/foundation'
import { getPinsAtAction } from '../../model/pins'
import type { ActionRecord, Side } from '../../model/records'
import { entriesOf, hasWire, idOf, joinedTo, opposite } from '../../model/wires'
import type { Journal } from '../journal/journal'

export interface SavedEndsOptions {
  journal: Pick<Journal, 'savePoint'>
  types: Pick<Foundation['types'], 'types'>
}

/**
 * A wire stands on two blocks, which two people may save. Where only one of them has, and the other block is reset, the
 * wire stays: this gives the block its ends of the wires that are saved at `other`, as far as it has free pins for them.
 */
export const createSavedEnds = ({ journal, types }: SavedEndsOptions) =>
  function withSavedEnds(block: ActionRecord, other: ActionRecord): ActionRecord {
    const saved = journal.savePoint.savedCopy(other._meta.guid)
    if (!saved || block.is_removed) return block
    const definition = types.types[block.type]
    const savedWires = (side: Side) => {
      const end = opposite(side)
      const pins = definition && getPinsAtAction(end, { block, definition, coreVersion: 0, active: true })
      // The pin may have gone with the reset.
      const hasPin = (id?: string) => !pins || pins.some((pin) => String(pin.id) === id)
      return entriesOf(other, side).filter((wire) => hasWire(saved, side, wire) && hasPin(idOf(wire, end)))
    }
    return joinedTo({ ...other, in_pins: savedWires('in'), out_pins: savedWires('out') }, block)
  }

export type WithSavedEnds = ReturnType<typeof createSavedEnds>
