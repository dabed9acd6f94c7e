import type { BodyButton } from './body-buttons'
import { moveEntry } from './fields'
import { ownPins } from './own-pins'
import { removeCustomPin, removeElseifPin, removeSwitchPin, type PinChange } from './pin-changes'
import { pinNumber, type VisiblePin } from './pins'
import type { ActionRecord, ActionTypeDefinition, Side } from './records'

/** Out-pins that every switch has. */
const ALWAYS = ['default', 'matched']

const moveOption =
  (index: number, direction: -1 | 1): PinChange =>
  ({ block }) => {
    const options = moveEntry(block.options, index, direction)
    return options ? [{ ...block, options }] : []
  }

const remove = (change: PinChange): BodyButton => ({ icon: 'minus', title: 'Remove', tap: { change } })

/** The small buttons beside a pin, for changes of this pin alone. */
export function pinTools(
  pin: VisiblePin,
  side: Side,
  { block, definition }: { block: ActionRecord; definition: ActionTypeDefinition },
): readonly BodyButton[] {
  const { type } = block
  const isOwn = ownPins(block, side).some(({ id }) => id === pin.id)
  if (definition[`add_custom_${side}_pins`] && isOwn)
    return [
      { icon: 'pencil', title: 'Edit this pin', tap: { popup: 'pinAdd', payload: { pin, type: side } } },
      remove(removeCustomPin(pin, side)),
    ]
  if (side === 'in') {
    if (type.endsWith('switch') && pin.type !== 'flow' && isOwn) return [remove(removeSwitchPin(pin, 'state'))]
    const isBranch = definition.add_elseif_pins && pin.type === 'condition' && pinNumber(pin.id) >= 0
    return isBranch ? [remove(removeElseifPin(pin))] : []
  }
  const index = type === 'switch' && !ALWAYS.includes(pin.id) ? (block.options ?? []).indexOf(pin.state ?? '') : -1
  if (index < 0) return []
  return [
    { icon: 'up', title: 'Move up', tap: { change: moveOption(index, -1) } },
    { icon: 'down', title: 'Move down', tap: { change: moveOption(index, 1) } },
    remove(removeSwitchPin(pin, 'flow')),
  ]
}
