import { isObject } from '#libs/values'
import { callsChosen } from './block-kinds'
import type { ActionRecord, ActionTypeDefinition, PinDef, Side } from './records'
import { entriesOf, idOf } from './wires'

const formatsOf = ({ choose_field_formats: formats }: PinDef | ActionTypeDefinition): readonly unknown[] =>
  Array.isArray(formats) ? formats : []

/** Whether a pin that is only for some formats fits the data on which its block works. */
export function isFormat(pin: PinDef, side: Side, block: ActionRecord, definition: ActionTypeDefinition): boolean {
  const formats = formatsOf(pin)
  if (!formats.length) return true
  if (block.type === 'function_custom_execute_from_queue' && side === 'out') return false
  if (callsChosen(block)) {
    const { return_types } = block.function ?? {}
    return formats.includes((Array.isArray(return_types) && return_types[0]) || '')
  }
  if (isObject(block.field)) {
    const { is_array, format } = block.field
    if (is_array && formats.includes('array')) return true
    return !(is_array && side === 'out') && formats.includes(format)
  }
  // The lists are compared by identity: if it is the same one, this very pin is wired.
  const connected = formatsOfConnected(side, block, definition)
  return !connected.length || connected === formats
}

/** The formats of the block's type, or else those of the first wired pin. */
function formatsOfConnected(side: Side, block: ActionRecord, definition: ActionTypeDefinition): readonly unknown[] {
  const own = formatsOf(definition)
  if (own.length) return own
  const wired = definition[`${side}_pins`]?.find(
    (pin) => formatsOf(pin).length && entriesOf(block, side).some((entry) => idOf(entry, side) === String(pin.id)),
  )
  return wired ? formatsOf(wired) : []
}
