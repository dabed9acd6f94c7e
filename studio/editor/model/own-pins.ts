import { recordsIn } from '#components/format/row'
import { textOf } from '#libs/values'
import type { Scenery } from './function-pins'
import type { ActionRecord, ActionTypeDefinition, PinDef, PinEnd, Side } from './records'
import { canAttachToPin, sourceAndSink } from './wire-rules'
import { joinPins, opposite } from './wires'

// Pins that the operator gives a block: the parameters of a function, what it returns, the values of a formula.

const LISTS = { in: 'custom_pins', out: 'custom_out_pins' } as const

export const ownPins = (block: ActionRecord, side: Side): readonly PinDef[] => block[LISTS[side]] ?? []
export const withOwnPins = (side: Side, pins: readonly PinDef[]): Partial<ActionRecord> => ({ [LISTS[side]]: pins })
export const sideOfOwnPins = ({ add_custom_in_pins }: ActionTypeDefinition): Side => (add_custom_in_pins ? 'in' : 'out')

/** What the operator says of a new pin. */
export interface NewPin {
  readonly id: string
  readonly label: string
  readonly type: string
}

const idOf = (text: string): string => text.trim().replace(/\s+/g, '_').toLowerCase()

/** Also those that the block has by its type, or for whoever calls it: two pins of one name would share their wires. */
export function hasPin(block: ActionRecord, definition: ActionTypeDefinition, side: Side, id: string): boolean {
  const given = side === 'out' ? (block.pre_custom_out_pins ?? []) : []
  const pins = [...(definition[`${side}_pins`] ?? []), ...given, ...ownPins(block, side)]
  return pins.some((pin) => idOf(String(pin.id)) === idOf(id))
}

/** Without a name it is called after the time, in seconds. */
export const newPin = ({ id, label, type }: NewPin, now = Math.floor(Date.now() / 1000)): PinDef => ({
  id: idOf(id) || String(now),
  state: (label || id).trim().toLowerCase(),
  type,
  description: null,
  required: true,
  optional: false,
  add_to_function: true,
})

/** The pin that a block makes for a wire, named after the pin that it comes from. */
export function pinForWire({ pin, method }: PinEnd, block: ActionRecord, definition: ActionTypeDefinition): NewPin {
  const { id, type, state } = pin
  const name = idOf(String(id)) || type
  let free = name
  for (let number = 1; hasPin(block, definition, opposite(method), free); number++) free = `${name}_${number}`
  return { id: free, label: state || name, type }
}

/** A new pin, on a copy of its block that has it. */
export const onBlock = (block: ActionRecord, method: Side, pin: PinDef): PinEnd => ({
  method,
  pin,
  action: { ...block, ...withOwnPins(method, [...ownPins(block, method), pin]) },
})

interface WireContext extends Scenery {
  readonly username: string
  /** Null: there is no such pin. */
  endAt(pin: { guid: string; method: Side; id: string; type: string }): PinEnd | null
}

/** The block with its new pin, and every other block that this gets wired to. What doesn't fit stays apart. */
export function withWires(end: PinEnd, wires: readonly PinEnd[], context: WireContext): ActionRecord[] {
  const { block, ends } = recalled(end, context)
  const { guid } = block._meta
  const changed = new Map([[guid, block]])
  for (const other of [...wires, ...ends]) {
    const at = other.action._meta.guid
    // The drag may have taken a while.
    const action = changed.get(at) ?? context.records.get(at)
    const [target, dragged] = [{ ...end, action: changed.get(guid)! }, action && { ...other, action }]
    if (!dragged || canAttachToPin(target, dragged, context.username)) continue
    const [source, sink] = sourceAndSink(dragged, target)
    for (const one of joinPins(source, sink, context.typeOf(source.action.type))) changed.set(one._meta.guid, one)
  }
  return [...changed.values()]
}

/** A block may remember the wires of a pin that it had: they come back with a pin of that name. */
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

/** What can be said of a pin that is there. Its name and type are what wires and callers know it by. */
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

/** Only what was changed since the words were read: somebody else may have changed the others. */
export function withWords(pin: PinDef, { label, description, required }: PinWords, read: PinWords): PinDef {
  return {
    ...pin,
    ...(label && label !== read.label && { state: label }),
    ...(description !== read.description && { description }),
    ...(required !== read.required && { required, optional: !required }),
  }
}
