import type { ActionRecord, ActionTypeDefinition, PinEnd, PinEntry, Side, WireEntry } from './records'

export const isWire = (entry: PinEntry): entry is WireEntry =>
  typeof entry.action_guid === 'string' && entry.in_id !== undefined && entry.out_id !== undefined

/** Whether the entry is a constant, which an in-pin holds in place of a wire. */
export const isPinLiteral = (entry: PinEntry): boolean =>
  !entry.action_guid && !entry.dragging && Object.hasOwn(entry, 'value')

export const SIDES = ['in', 'out'] as const
export const opposite = (side: Side): Side => (side === 'in' ? 'out' : 'in')
export const entriesOf = (block: ActionRecord, side: Side): readonly PinEntry[] =>
  side === 'in' ? block.in_pins : block.out_pins
export const idOf = (entry: PinEntry, side: Side): string | undefined => (side === 'in' ? entry.in_id : entry.out_id)

export const withEntries = (block: ActionRecord, side: Side, entries: readonly PinEntry[]): ActionRecord =>
  side === 'in' ? { ...block, in_pins: entries } : { ...block, out_pins: entries }

/** The guids of all blocks to which a block is wired, in the order of its pins and with repeats. */
export const wiredGuids = ({ in_pins, out_pins }: Pick<ActionRecord, 'in_pins' | 'out_pins'>): string[] =>
  [...in_pins, ...out_pins].flatMap(({ action_guid }) => action_guid || [])

export function withoutWiresTo(gone: ReadonlySet<string>, block: ActionRecord): ActionRecord {
  const isLeft = ({ action_guid }: PinEntry) => !action_guid || !gone.has(action_guid)
  return { ...block, in_pins: block.in_pins.filter(isLeft), out_pins: block.out_pins.filter(isLeft) }
}

const isSameWire = (one: PinEntry, other: PinEntry): boolean =>
  one.action_guid === other.action_guid && one.in_id === other.in_id && one.out_id === other.out_id

export const hasWire = (block: ActionRecord, side: Side, wire: PinEntry): boolean =>
  entriesOf(block, side).some((entry) => isSameWire(entry, wire))

/** The ends that a block needs for the wires that `other` has to it. */
const endsFor = ({ _meta }: ActionRecord, other: ActionRecord, side: Side): readonly PinEntry[] =>
  entriesOf(other, opposite(side))
    .filter(({ action_guid }) => action_guid === _meta.guid)
    .map((wire) => ({ ...wire, action_guid: other._meta.guid }))

/** Whether a pin that holds `entry` has no room for `end`. Out-pins take several wires, but for those of the flow. */
const isInTheWay = (side: Side, end: PinEntry, entry: PinEntry): boolean =>
  side === 'in' || end.type === 'flow' ? idOf(entry, side) === idOf(end, side) : isSameWire(entry, end)

/** Gives a block the wires that `other` has to it, as far as its pins are free. */
export function joinedTo(other: ActionRecord, block: ActionRecord): ActionRecord {
  const joined = (side: Side): readonly PinEntry[] => {
    const entries = entriesOf(block, side)
    const isTaken = (end: PinEntry) => entries.some((entry) => isInTheWay(side, end, entry))
    return [...entries, ...endsFor(block, other, side).filter((end) => !isTaken(end))]
  }
  return { ...block, in_pins: joined('in'), out_pins: joined('out') }
}

/** The same, where these wires take the pins of whatever else is there. */
export function joinedFirstTo(other: ActionRecord, block: ActionRecord): ActionRecord {
  const left = (side: Side): readonly PinEntry[] => {
    const ends = endsFor(block, other, side)
    const gives = (entry: PinEntry) => ends.some((end) => isInTheWay(side, end, entry) && !isSameWire(end, entry))
    return entriesOf(block, side).filter((entry) => !gives(entry))
  }
  return joinedTo(other, { ...block, in_pins: left('in'), out_pins: left('out') })
}

/** Takes those wires to `other` off a block that `other` lacks. */
export function partedFrom(other: ActionRecord, block: ActionRecord): ActionRecord {
  const kept = (side: Side): readonly PinEntry[] => {
    const ends = endsFor(block, other, side)
    const isKept = (entry: PinEntry) =>
      entry.action_guid !== other._meta.guid || ends.some((end) => isSameWire(end, entry))
    return entriesOf(block, side).filter(isKept)
  }
  return { ...block, in_pins: kept('in'), out_pins: kept('out') }
}

/** Gives a block exactly those wires to `other` that `other` has to it, as far as its pins are free. */
export const fittedTo = (other: ActionRecord, block: ActionRecord): ActionRecord =>
  joinedTo(other, partedFrom(other, block))

/** A name for a wire that is unique in its blueprint. Guids and pin ids may hold any character but this separator. */
export const lineKey = (from: string, to: string, { out_id, in_id }: Pick<WireEntry, 'out_id' | 'in_id'>): string =>
  `${from}\u0000${to}\u0000${out_id ?? ''}\u0000${in_id ?? ''}`

/** The same name, of a wire as it stands on one side of a block. */
export const keyAt = (guid: string, side: Side, wire: WireEntry): string =>
  side === 'out' ? lineKey(guid, wire.action_guid, wire) : lineKey(wire.action_guid, guid, wire)

/** The wires that a block has to another one, by names that are the same at both ends. */
const wiresTo = (other: string, { _meta: { guid }, in_pins, out_pins }: ActionRecord): string[] => [
  ...in_pins.flatMap((end) => (isWire(end) && end.action_guid === other ? lineKey(other, guid, end) : [])),
  ...out_pins.flatMap((end) => (isWire(end) && end.action_guid === other ? lineKey(guid, other, end) : [])),
]

/** Whether all wires between two blocks stand on both of them. */
export const areFitting = (one: ActionRecord, other: ActionRecord): boolean =>
  String(wiresTo(other._meta.guid, one).toSorted()) === String(wiresTo(one._meta.guid, other).toSorted())

/** The type of the elements that a wire for lists carries. */
function elementType({ action, pin }: PinEnd, sink: PinEnd): string | undefined {
  const types = [action.type, sink.action.type]
  if (pin.type !== 'array') return pin.type_subtype ?? sink.pin.type_subtype
  if (types.includes('array_values_numbers')) return 'number'
  if (types.includes('array_values_default')) return 'value'
  return action.bp_field_type || (pin.type_subtype ?? sink.pin.type_subtype)
}

/** Wires an out-pin to an in-pin. Answers both blocks, since a wire stands on both or on none. */
export function joinPins(source: PinEnd, sink: PinEnd, definition?: ActionTypeDefinition): ActionRecord[] {
  const { type, id } = sink.pin
  const type_subtype = elementType(source, sink)
  // Pin ids are kept as text, even if a definition has a number.
  const wire = { type, out_id: String(source.pin.id), in_id: String(id), ...(type_subtype && { type_subtype }) }
  const toSource = { action_guid: source.action._meta.guid, ...wire }
  const toSink = { action_guid: sink.action._meta.guid, ...wire }
  const { storages } = source.action
  const target = type === 'storage' && storages ? { ...sink.action, storages: [...storages] } : sink.action
  return [
    withEntries(source.action, 'out', withFunctionPins([...source.action.out_pins, toSink], source, definition)),
    withEntries(target, 'in', [...target.in_pins, toSource]),
  ]
}

/** Adds to wires that lead to a function how many of its pins the calling block brings. */
function withFunctionPins(entries: PinEntry[], { pin }: PinEnd, definition?: ActionTypeDefinition): PinEntry[] {
  const own = definition?.out_pins?.find(({ id, type }) => id === pin.id && type === 'execute_function')
  const skip_custom_pins = own?.custom_function_required_pins?.length
  if (!skip_custom_pins) return entries
  return entries.map((entry) => (entry.type === 'execute_function' ? { ...entry, skip_custom_pins } : entry))
}

/** Removes a wire. Answers its blocks without it, as far as they exist. `side` is that of the pin on `own`. */
export function partBlocks(
  own: ActionRecord,
  other: ActionRecord | undefined,
  { action_guid, in_id, out_id }: WireEntry,
  side: Side,
): ActionRecord[] {
  const without = (block: ActionRecord, at: Side, guid: string) => {
    const isIt = (entry: PinEntry) => entry.action_guid === guid && entry.in_id === in_id && entry.out_id === out_id
    return withEntries(
      block,
      at,
      entriesOf(block, at).filter((entry) => !isIt(entry)),
    )
  }
  return [without(own, side, action_guid), ...(other ? [without(other, opposite(side), own._meta.guid)] : [])]
}
