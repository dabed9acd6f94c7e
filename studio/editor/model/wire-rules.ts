import type { ActionRecord, PinDef, PinEnd, PinEntry, Side } from './records'
import { entriesOf, idOf, isPinLiteral } from './wires'

export type Refusal = 'removed' | 'same side' | 'same block' | 'literal' | 'filled' | 'flow' | 'type' | 'deprecated'

/** Removed for this operator: on the cluster, or in a draft of their own. */
export const isRemovedFor = (username: string, { _meta, is_removed, modified_user }: ActionRecord): boolean =>
  Boolean(_meta.removed) || (is_removed === true && modified_user === username)

/** What an operator made and removed again leaves no trace. */
export const isGoneFor = (username: string, record: ActionRecord): boolean =>
  record.is_created === true && isRemovedFor(username, record)

/** Made and removed again without a save: a change for nobody, though the cluster keeps the draft until the next save. */
export const isTakenBack = ({ is_created, is_removed }: Pick<ActionRecord, 'is_created' | 'is_removed'>): boolean =>
  is_created === true && is_removed === true

const holdersOf = (block: ActionRecord, side: Side, pin: PinDef): readonly PinEntry[] =>
  entriesOf(block, side).filter((entry) => !entry.dragging && idOf(entry, side) === String(pin.id))

/** A block that takes wires from both sides is whatever the dragged end isn't. */
export const sourceAndSink = (dragged: PinEnd, target: PinEnd): [source: PinEnd, sink: PinEnd] =>
  dragged.method === 'out' ? [dragged, target] : [target, dragged]

/** What keeps a pin from taking any further wire, wherever that leads. */
export function fullness({ action, method, pin }: PinEnd): Refusal | null {
  const held = holdersOf(action, method, pin)
  if (method === 'out') return pin.type === 'flow' && held.length ? 'flow' : null
  if (held.some(isPinLiteral)) return 'literal'
  return held.length ? 'filled' : null
}

/** What stands in the way of a wire between two pins; null: nothing. The first reason counts. */
export function canAttachToPin(target: PinEnd, dragged: PinEnd, username: string): Refusal | null {
  if (isRemovedFor(username, target.action)) return 'removed'
  if (target.method === dragged.method && !target.action.type.includes('_line_stop')) return 'same side'
  if (target.action._meta.guid === dragged.action._meta.guid) return 'same block'

  const [source, sink] = sourceAndSink(dragged, target)
  const full = fullness({ ...sink, method: 'in' })
  if (full) return full
  if (target.pin.deprecated) return 'deprecated'
  return target.pin.type === dragged.pin.type ? fullness({ ...source, method: 'out' }) : 'type'
}
