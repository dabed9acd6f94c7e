import { addPin, type PinChangeContext } from './pin-changes'
import { pinSuffix } from './pins'
import type { ActionRecord, ActionTypeDefinition, PinEnd, Side } from './records'
import { opposite } from './wires'

/** A new pin that a block offers for the wire that is dragged beside it. */
export interface DropGhost {
  readonly side: Side
  readonly type: string
  readonly label: string
  /** Whether the pin gets a name, after the one from which the wire comes. Other new pins are numbered. */
  readonly isCustom: boolean
}

/** Types that a pin with a name can't have. */
export const NEVER_CUSTOM = ['flow', 'function', 'seperator', 'execute_function', 'onevent']

export function dragGhostPin(
  { action, pin, method }: PinEnd,
  block: ActionRecord,
  definition: ActionTypeDefinition,
): DropGhost | null {
  const side = opposite(method)
  const isMore = side === 'in' && definition.create_more_pins === pin.type
  const isCustom = Boolean(definition[`add_custom_${side}_pins`]) && !NEVER_CUSTOM.includes(pin.type)
  if (action._meta.guid === block._meta.guid || (!isMore && !isCustom)) return null
  return { side, type: pin.type, label: pin.state || pin.id || pin.type, isCustom: !isMore }
}

/** Adds a numbered pin to a copy of the block, and answers it as the end of a wire. */
export function extraPinEnd(context: PinChangeContext): PinEnd {
  const type = context.definition.create_more_pins!
  const action = addPin(context)[0]!
  return { action, pin: { id: type + pinSuffix(action, action.extended_pins! - 1), type }, method: 'in', type }
}
