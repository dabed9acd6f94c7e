import { ownPins, withOwnPins } from './own-pins'
import { isFlowElseif, pinNumber } from './pins'
import type { ActionRecord, ActionTypeDefinition, FunctionRef, PinDef, PinEntry, Side } from './records'
import { entriesOf, opposite, withEntries } from './wires'

export interface PinChangeContext {
  readonly block: ActionRecord
  readonly definition: ActionTypeDefinition
  readonly records: ReadonlyMap<string, ActionRecord>
}

/** A change of a block's pins by the operator. Answers every block that differs afterwards. */
export type PinChange = (context: PinChangeContext) => readonly ActionRecord[]

/** Gives pins other ids, on both ends of their wires. Null removes the wires and constants of a pin. */
type Rename = (id: string, side: Side) => string | null

export function renamePins(block: ActionRecord, records: PinChangeContext['records'], rename: Rename): ActionRecord[] {
  const guid = block._meta.guid
  const renamed = (entries: readonly PinEntry[], side: Side, isOurs: (entry: PinEntry) => boolean) => {
    const key = `${side}_id` as const
    const next = entries.flatMap((entry): PinEntry | readonly PinEntry[] => {
      const id = entry[key]
      const name = id === undefined || !isOurs(entry) ? id : rename(id, side)
      return name === id ? entry : name === null ? [] : { ...entry, [key]: name }
    })
    return next.length === entries.length && next.every((entry, index) => entry === entries[index]) ? entries : next
  }

  const others = new Map<string, ActionRecord>()
  for (const side of ['in', 'out'] as const) {
    // Each block once, however many wires lead there: renamed twice, its pins would move by two.
    for (const action_guid of new Set(entriesOf(block, side).map((entry) => entry.action_guid ?? ''))) {
      const other = others.get(action_guid) ?? records.get(action_guid)
      if (!other) continue
      const entries = entriesOf(other, opposite(side))
      const next = renamed(entries, side, (entry) => entry.action_guid === guid)
      if (next !== entries) others.set(action_guid, withEntries(other, opposite(side), next))
    }
  }
  const own = {
    ...block,
    in_pins: renamed(block.in_pins, 'in', () => true),
    out_pins: renamed(block.out_pins, 'out', () => true),
  }
  return [own, ...others.values()]
}

const withCount = (block: ActionRecord, definition: ActionTypeDefinition, extended_pins: number): ActionRecord => ({
  ...block,
  extended_pins,
  ...(isFlowElseif(definition) && { out_extended_pins: extended_pins }),
})

export const addPin: PinChange = ({ block, definition }) => [
  withCount(block, definition, (block.extended_pins ?? 0) + 1),
]

export const addInOutPin: PinChange = ({ block }) => [
  {
    ...block,
    extended_pins: (block.extended_pins ?? 0) + 1,
    out_extended_pins: (block.out_extended_pins ?? 0) + 1,
  },
]

/** Removes a numbered pin, with the wires and constants of the pins from `first` on. */
function withoutPinsFrom(first: number, { block, definition, records }: PinChangeContext): ActionRecord[] {
  const sides = isFlowElseif(definition) ? ['in', 'out'] : ['in']
  const fewer = withCount(block, definition, Math.max(0, (block.extended_pins ?? 0) - 1))
  return renamePins(fewer, records, (id, side) => (sides.includes(side) && pinNumber(id) >= first ? null : id))
}

export const removePin: PinChange = (context) =>
  withoutPinsFrom(Math.max(0, (context.block.extended_pins ?? 0) - 1), context)

export const removeElseifPin =
  ({ id }: PinDef): PinChange =>
  (context) => {
    const number = pinNumber(id)
    return number < 0 ? [] : withoutPinsFrom(number, context)
  }

/** Removes the wires of a pin that is gone. */
const withoutPin = (block: ActionRecord, records: PinChangeContext['records'], gone: string, from: Side) =>
  renamePins(block, records, (id, side) => (side === from && id === gone ? null : id))

/** Removes a pin that the operator has added. */
export const removeCustomPin =
  ({ id }: PinDef, side: Side): PinChange =>
  ({ block, records }) => {
    const left = ownPins(block, side).filter((pin) => pin?.id !== id)
    const fewer = { ...block, ...withOwnPins(side, left) }
    return withoutPin(fewer, records, id, side)
  }

/** Adds a case to a switch: a text in its `options`, or one of its own in-pins. Null if there is nothing to add. */
export function addSwitchCase(block: ActionRecord, text: string): Partial<ActionRecord> | null {
  const state = text.trim()
  const { type, options = [] } = block
  if (!state) return null
  if (type === 'switch') return { options: options.includes(state) ? options : [...options, state] }
  const pins = ownPins(block, 'in')
  const pin = { id: `switch-${state}`, state, type: type.split('_')[0]! }
  return withOwnPins('in', pins.some(({ id }) => id === pin.id) ? pins : [...pins, pin])
}

/** Removes a case from a switch. */
export const removeSwitchPin =
  ({ id, state }: PinDef, kind: 'flow' | 'state'): PinChange =>
  ({ block, records }) => {
    const first = block.custom_pins?.findIndex((pin) => pin.state === state)
    const fewer =
      kind === 'flow'
        ? { ...block, options: block.options?.filter((text) => text !== state) }
        : { ...block, custom_pins: block.custom_pins?.filter((_, index) => index !== first) }
    return withoutPin(fewer, records, id, kind === 'flow' ? 'out' : 'in')
  }

/** The functions that a block calls side by side, and an empty slot for the next if there is room. */
export function parallelFunctionSlots(context: Omit<PinChangeContext, 'records'>): (FunctionRef | null)[] {
  const { block, definition } = context
  const most = definition.choose_functions_max || 1
  const chosen = (block.selected_functions ?? []).filter(Boolean).slice(0, most)
  return chosen.length < most ? [...chosen, null] : chosen
}

export const canClearFunctionSlot = ({ selected_functions = [] }: ActionRecord): boolean =>
  selected_functions.filter(Boolean).length > 1

/** The parameters of all chosen functions, each named after its slot. */
export const buildParallelInPins = (slots: readonly (FunctionRef | null)[]): PinDef[] =>
  slots.flatMap((slot, index) =>
    (slot?.custom_out_pins ?? []).filter(({ id }) => id).map((pin) => ({ ...pin, id: `f${index + 1}_${pin.id}` })),
  )

/** Empties a slot, counted from 1. Those behind it move up with their wires. */
export const clearFunctionSlot =
  (cleared: number): PinChange =>
  ({ block, records }) => {
    const slots = (block.selected_functions ?? []).flatMap((slot, index) => (slot ? { slot, was: index + 1 } : []))
    if (!slots[cleared - 1]) return []
    const left = slots.filter((_, index) => index !== cleared - 1)
    const selected_functions = left.map(({ slot }) => slot)
    // In-pins are named after the place in the stored list, which may have gaps. Results are numbered without gaps.
    const inPins = new Map(left.map(({ was }, index) => [was, index + 1]))
    const rename: Rename = (id, side) => {
      const [, number, rest = ''] = (side === 'in' ? /^f(\d+)(_.*)$/s : /^result_(\d+)()$/).exec(id) ?? []
      if (!number) return id
      const was = Number(number)
      if (side === 'in') return inPins.has(was) ? `f${inPins.get(was)}${rest}` : null
      return was === cleared ? null : `result_${was > cleared ? was - 1 : was}`
    }
    const custom_pins = buildParallelInPins(selected_functions)
    return renamePins({ ...block, selected_functions, custom_pins }, records, rename)
  }
