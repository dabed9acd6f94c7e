import { FROM_TRIGGER, isFunctionReturn } from './block-kinds'
import { getPinsAtAction } from './pins'
import type { ActionRecord, ActionTypeDefinition, PinDef, PinEntry, Side } from './records'
import { entriesOf } from './wires'

// The pins of a function stand on several blocks: on the trigger that starts its flow, on the returns that end it, and
// on the blocks that call it. This file knows how they depend on each other; `follow-functions.ts` applies it to edits.

type Records = ReadonlyMap<string, ActionRecord>

/** The blocks and their types at one moment. */
export interface Scenery {
  readonly records: Records
  typeOf(type: string): ActionTypeDefinition | undefined
}

const oneOf =
  (...types: string[]) =>
  ({ type }: Pick<ActionRecord, 'type'>): boolean =>
    types.includes(type)

export const isFunction = oneOf('trigger_function', 'trigger_custom_function', 'state_trigger_custom_function')
/** Blocks that call a function. Their out-pins are what it returns. */
export const isExecuting = oneOf('function_execute', 'function_custom_execute', FROM_TRIGGER)
const isForeachReturn = oneOf('uicomponent_foreach_return')

/** Finds blocks that pass a test, along wires of one type and side. Each is visited once, so loops end too. */
export function getGuidsByFn(
  guid: string,
  passes: (block: ActionRecord) => boolean,
  side: Side,
  records: Records,
  wireType = 'flow',
): string[] {
  const found: string[] = []
  const seen = new Set<string>()
  const ahead = [guid]
  while (ahead.length) {
    const next = ahead.pop()!
    const block = records.get(next)
    if (!block || seen.has(next)) continue
    seen.add(next)
    if (passes(block)) found.push(next)
    const wired = entriesOf(block, side).flatMap(({ type, action_guid }) => (type === wireType && action_guid) || [])
    ahead.push(...wired.reverse())
  }
  return found
}

/** The triggers of the functions whose flow leads to a block. */
export const functionsAbove = (guid: string, records: Records): string[] =>
  getGuidsByFn(guid, isFunction, 'in', records)

export interface FunctionBlocks {
  readonly triggers: readonly string[]
  readonly returns: readonly string[]
}

/**
 * All triggers and returns that belong together: functions that share a return are one to their callers. The order is
 * always the same, whichever trigger is given.
 */
export function functionAround(trigger: string, records: Records): FunctionBlocks {
  const returnsOf = (guid: string) => getGuidsByFn(guid, isFunctionReturn, 'out', records)
  const triggers = new Set([trigger])
  for (const guid of triggers)
    for (const end of returnsOf(guid)) for (const start of functionsAbove(end, records)) triggers.add(start)
  const ordered = [...triggers].sort()
  return { triggers: ordered, returns: [...new Set(ordered.flatMap(returnsOf))] }
}

const UI_COMPONENT: PinDef = { type: 'uicomponent', state: 'UI Component', id: 'uicomponent' }
const isWholeNumber = ({ id }: PinDef): boolean => /^(?:0|[1-9]\d*)$/.test(String(id))

/** The pins of all returns of a function. `edited` returns decide the order, and how a pin looks. */
export function returnPins(returns: readonly ActionRecord[], edited: readonly ActionRecord[] = []): PinDef[] {
  const pins = new Map<string, PinDef>()
  for (const { custom_pins = [] } of [...edited, ...returns, ...edited])
    for (const { add_to_function: _, ...pin } of custom_pins.filter(Boolean)) pins.set(String(pin.id), pin)
  if (returns.some(isForeachReturn) && !pins.has(UI_COMPONENT.id)) pins.set(UI_COMPONENT.id, UI_COMPONENT)
  const all = [...pins.values()]
  // Numbered pins come first, as callers have always had them.
  const numbered = all.filter(isWholeNumber).sort((one, other) => Number(one.id) - Number(other.id))
  return [...numbered, ...all.filter((pin) => !isWholeNumber(pin))]
}

/** The pins for one return of a function. A loop's return has the component's pin by its type already. */
export const returnPinsOn = (block: ActionRecord, pins: readonly PinDef[]): readonly PinDef[] =>
  isForeachReturn(block) ? pins.filter(({ id }) => id !== UI_COMPONENT.id) : pins

/** The pins that a function has to offer to the block that calls it. */
interface Demand {
  readonly pins: readonly PinDef[]
  /** The block that calls the function through this one, such as a loop. */
  readonly source?: ActionRecord
  /** In-pins that the calling block gets from there. */
  readonly custom_in_pins?: readonly PinDef[]
}

export const CALLING_WIRES: readonly unknown[] = ['execute_function', 'inpinfunction']

/** The demands on the function that a block calls. Null if they don't depend on the block's place in the flow. */
function demandsOn(block: ActionRecord, { records, typeOf }: Scenery): Demand[] | null {
  const definition = typeOf(block.type)
  const required = definition?.custom_function_required_pins
  if (required?.length && (definition?.choose_function || definition?.choose_state_function))
    return block.function ? [{ pins: required }] : []

  const isFromTrigger = block.type === FROM_TRIGGER
  if (isFromTrigger ? !block.function : !block.type.startsWith('inpinfunction_')) return null
  const side = isFromTrigger ? 'out' : 'in'

  return (isFromTrigger ? block.in_pins : block.out_pins).flatMap((entry: PinEntry): Demand[] => {
    const source = records.get(entry.action_guid ?? '')
    if (!source || !CALLING_WIRES.includes(entry.type)) return []
    const named = (pins: readonly PinDef[] | undefined, id: unknown) => pins?.find((pin) => String(pin?.id) === id)
    const shown = getPinsAtAction(side, {
      block: source,
      definition: typeOf(source.type) ?? {},
      coreVersion: 0,
      active: false,
    })
    const speaking = [
      named(source.pre_custom_out_pins, entry.out_id),
      named(source.custom_pins, entry.in_id),
      named(source.custom_out_pins, entry.out_id),
      source.custom_function_required_pins ? source : undefined,
      named(shown, isFromTrigger ? entry.out_id : entry.in_id),
    ]
    return speaking.flatMap((pin) => {
      if (!pin) return []
      const { custom_function_required_pins: pins = [], custom_in_pins } = pin
      return { pins, source, custom_in_pins }
    })
  })
}

/** The pins that a function gets from the place where it is called, so that its caller needn't have them. */
export const searchBackTriggerForCustomPins = (block: ActionRecord, scenery: Scenery): PinDef[] =>
  (demandsOn(block, scenery) ?? []).flatMap(({ pins }) => pins)

export interface Requirement {
  /** The pins that the called function has to offer. */
  readonly pins: readonly PinDef[]
  /** In-pins that the calling block gets in return, if the place names any. */
  readonly custom_in_pins?: readonly PinDef[]
}

/** What the block demands of the function that it calls; null for nothing. Of several demands the last one counts. */
export function requirementOf(block: ActionRecord, scenery: Scenery): Requirement | null {
  const demands = demandsOn(block, scenery) ?? []
  const last = demands.at(-1)
  if (!last || !block.function) return null
  const own: Readonly<Record<string, unknown>> = block.function
  const typeFor = ({ type, selected_type }: PinDef): string => {
    if (selected_type === true) return last.source?.bp_field_type || 'value'
    if (!type.startsWith('$')) return type
    return String(own[type.slice(1)] || last.source?.[type.slice(1)] || 'value')
  }
  return {
    pins: last.pins.map((pin) => ({ ...pin, type: typeFor(pin) })),
    custom_in_pins: demands.findLast(({ custom_in_pins }) => custom_in_pins)?.custom_in_pins,
  }
}

/** The in-pins of a caller: values that it doesn't get from the place of the call, then the function's parameters. */
export function parameterPins(trigger: ActionRecord, caller: ActionRecord, scenery: Scenery): PinDef[] {
  const brought = new Set(searchBackTriggerForCustomPins(caller, scenery).map(({ id }) => id))
  const missing = (trigger.pre_custom_out_pins ?? []).filter((pin) => pin && !brought.has(pin.id))
  return [...missing.reverse(), ...(trigger.custom_out_pins ?? [])]
}
