import { diffFields, isSameValue } from '../journal/fields'
import type { ActionRecord, PinEntry, Side } from '../model/records'

/**
 * The block as somebody else left it, with what was done here on top. `base` is the copy that both began from. Of two
 * values for the same field the one from here counts.
 */
export function joinEdits(base: ActionRecord, here: ActionRecord, theirs: ActionRecord): ActionRecord {
  const fields = diffFields(base, here).map(({ key, newValue }) => {
    const side = key === 'in_pins' ? 'in' : key === 'out_pins' ? 'out' : null
    return [key, side ? joinPins(side, base, here, theirs) : newValue]
  })
  return { ...theirs, ...Object.fromEntries(fields), modified_user: here.modified_user ?? theirs.modified_user }
}

/** Wires of both stay: each stands on another block too. An in-pin has room for one. */
function joinPins(side: Side, ...blocks: [base: ActionRecord, here: ActionRecord, theirs: ActionRecord]): PinEntry[] {
  const [base, here, theirs] = blocks.map((block) => block[`${side}_pins`])
  const isIn = (pins: readonly PinEntry[], entry: PinEntry) => pins.some((other) => isSameValue(other, entry))
  const added = here!.filter((entry) => !isIn(base!, entry))
  const isTaken = (entry: PinEntry) =>
    side === 'in' ? added.some(({ in_id }) => in_id === entry.in_id) : isIn(added, entry)
  const others = theirs!.filter((entry) => !isTaken(entry) && (isIn(here!, entry) || !isIn(base!, entry)))
  return [...others, ...added]
}
