import type { ActionRecord, PinDef, PinEnd, PinEntry, Side } from './records'
import { entriesOf, idOf, isPinLiteral } from './wires'

export type Refusal = 'removed' | 'same side' | 'same block' | 'literal' | 'filled' | 'flow' | 'type' | 'deprecated'

/** Whether the block is removed for this operator: on the cluster, or in a draft of their own. */
export const isRemovedFor = (username: string, { _meta, is_removed, modified_user }: ActionRecord): boolean =>
  Boolean(_meta.removed) || (is_removed === true && modified_user === username)

/**
 * Whether somebody made the block and removed it again without a save. Nobody sees it and it is no change, though the
 * cluster keeps the draft until the next save.
 */
export const isTakenBack = ({ is_created, is_removed }: Pick<ActionRecord, 'is_created' | 'is_removed'>): boolean =>
  is_created === true && is_removed === true

const holdersOf = (block: ActionRecord, side: Side, pin: PinDef): readonly PinEntry[] =>
  entriesOf(block, side).filter((entry) => !entry.dragging && idOf(entry, side) === String(pin.id))

/** Orders two pins into source and sink. Only the dragged end decides, since some blocks take wires from both sides. */
export const sourceAndSink = (dragged: PinEnd, target: PinEnd): [source: PinEnd, sink: PinEnd] =>
  dragged.method === 'out' ? [dragged, target] : [target, dragged]

/** The reason why a pin takes no further wire, wherever that leads. */
export function fullness({ action, method, pin }: PinEnd): Refusal | null {
  const held = holdersOf(action, method, pin)
  if (method === 'out') return pin.type === 'flow' && held.length ? 'flow' : null
  if (held.some(isPinLiteral)) return 'literal'
  return held.length ? 'filled' : null
}

/** The reason why two pins can't be wired; null if they can. The first reason counts. */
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
