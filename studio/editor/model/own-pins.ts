import { recordsIn } from '#components/format/row'
import { textOf } from '#libs/values'
import type { Scenery } from './function-pins'
import type { ActionRecord, ActionTypeDefinition, PinDef, PinEnd, Side } from './records'
import { canAttachToPin, sourceAndSink } from './wire-rules'
import { joinPins, opposite } from './wires'

// Lists of pins that the operator adds: parameters of a function, what it returns, the values of a formula.

const LISTS = { in: 'custom_pins', out: 'custom_out_pins' } as const

export const ownPins = (block: ActionRecord, side: Side): readonly PinDef[] => block[LISTS[side]] ?? []
export const withOwnPins = (side: Side, pins: readonly PinDef[]): Partial<ActionRecord> => ({ [LISTS[side]]: pins })
export const sideOfOwnPins = ({ add_custom_in_pins }: ActionTypeDefinition): Side => (add_custom_in_pins ? 'in' : 'out')

/** The operator's words for a new pin. */
export interface NewPin {
  readonly id: string
  readonly label: string
  readonly type: string
}

const idOf = (text: string): string => text.trim().replace(/\s+/g, '_').toLowerCase()

/** Whether a block has a pin of this name, also by its type or callers: two of one name would share their wires. */
export function hasPin(block: ActionRecord, definition: ActionTypeDefinition, side: Side, id: string): boolean {
  const given = side === 'out' ? (block.pre_custom_out_pins ?? []) : []
  const pins = [...(definition[`${side}_pins`] ?? []), ...given, ...ownPins(block, side)]
  return pins.some((pin) => idOf(String(pin.id)) === idOf(id))
}

/** Makes a pin. Without a name it is called after the time, in seconds. */
export const newPin = ({ id, label, type }: NewPin, now = Math.floor(Date.now() / 1000)): PinDef => ({
  id: idOf(id) || String(now),
  state: (label || id).trim().toLowerCase(),
  type,
  description: null,
  required: true,
  optional: false,
  add_to_function: true,
})

/** The pin that a block adds for a wire, named after the pin from which that comes. */
export function pinForWire({ pin, method }: PinEnd, block: ActionRecord, definition: ActionTypeDefinition): NewPin {
  const { id, type, state } = pin
  const name = idOf(String(id)) || type
  let free = name
  for (let number = 1; hasPin(block, definition, opposite(method), free); number++) free = `${name}_${number}`
  return { id: free, label: state || name, type }
}

/** A new pin as the end of a wire, on a copy of its block that has it. */
export const onBlock = (block: ActionRecord, method: Side, pin: PinDef): PinEnd => ({
  method,
  pin,
  action: { ...block, ...withOwnPins(method, [...ownPins(block, method), pin]) },
})

interface WireContext extends Scenery {
  readonly username: string
  /** Finds a pin on the canvas. Null if there is none. */
  endAt(pin: { guid: string; method: Side; id: string; type: string }): PinEnd | null
}

/** Wires a new pin. Answers its block and all blocks to which it is wired now. Wires that don't fit are left out. */
export function withWires(end: PinEnd, wires: readonly PinEnd[], context: WireContext): ActionRecord[] {
  const { block, ends } = recalled(end, context)
  const { guid } = block._meta
  const changed = new Map([[guid, block]])
  for (const other of [...wires, ...ends]) {
    const at = other.action._meta.guid
    // The block as it is now, since the drag may have taken a while.
    const action = changed.get(at) ?? context.records.get(at)
    const [target, dragged] = [{ ...end, action: changed.get(guid)! }, action && { ...other, action }]
    if (!dragged || canAttachToPin(target, dragged, context.username)) continue
    const [source, sink] = sourceAndSink(dragged, target)
    for (const one of joinPins(source, sink, context.typeOf(source.action.type))) changed.set(one._meta.guid, one)
  }
  return [...changed.values()]
}

/** Finds the wires that a block remembers from a pin of this name that it had: they come back with the new one. */
function recalled({ action, method, pin }: PinEnd, { endAt }: WireContext) {
  const { remember_disconnected_pins: remembered } = action
  const wires = recordsIn(remembered)
  const ofPin = wires.filter((wire) => wire.method === method && wire[`${method}_id`] === pin.id)
  if (!ofPin.length) return { block: action, ends: [] }
  const side = opposite(method)
  const ends = ofPin.map(({ action_guid, type, [`${side}_id`]: id }) =>
    endAt({ guid: textOf(action_guid), method: side, id: textOf(id), type: textOf(type) }),
  )
  const left = wires.filter((wire) => !ofPin.includes(wire))
  return { block: { ...action, remember_disconnected_pins: left }, ends: ends.filter((end) => end !== null) }
}

/** The parts of a pin that can be edited. Its name and type stay, since wires and callers refer to them. */
export interface PinWords {
  readonly label: string
  readonly description: string
  readonly required: boolean
}

export const wordsOf = ({ state = '', description, required = false }: PinDef): PinWords => ({
  label: state,
  description: textOf(description),
  required,
})

/** Changes only the words that the operator has edited: somebody else may have changed the others. */
export function withWords(pin: PinDef, { label, description, required }: PinWords, read: PinWords): PinDef {
  return {
    ...pin,
    ...(label && label !== read.label && { state: label }),
    ...(description !== read.description && { description }),
    ...(required !== read.required && { required, optional: !required }),
  }
}
