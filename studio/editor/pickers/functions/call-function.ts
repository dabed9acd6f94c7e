import { parameterPins, type Scenery } from '../../model/function-pins'
import { buildParallelInPins, renamePins } from '../../model/pin-changes'
import type { ActionRecord, FunctionRef, PinDef, Side } from '../../model/records'

/** The reference by which a block remembers the function or modal that it calls. */
export const referenceTo = ({ _meta: { guid, entity }, ...called }: ActionRecord) => ({
  _meta: { guid, entity },
  event: called.event,
  is_public: called.is_public === true,
  blueprint_guid: called.blueprint_guid,
  blueprint_title: called.blueprint_title,
})

const BY_FIELD = ['fieldfunctions_get_single', 'fieldfunctions_get_multiple']

/** The index of a slot in the stored list, which may have gaps that the block doesn't show. */
function placeOf(slot: number, chosen: readonly (FunctionRef | null)[]): number {
  const filled = chosen.flatMap((entry, index) => (entry ? index : []))
  return filled[slot - 1] ?? chosen.length
}

export const functionIn = ({ function: called, selected_functions = [] }: ActionRecord, slot?: number) =>
  slot ? selected_functions[placeOf(slot, selected_functions)] : called

function calling(caller: ActionRecord, trigger: ActionRecord, scenery: Scenery, slot?: number): ActionRecord {
  const { custom_out_pins = [], function_return_pins } = trigger
  const results = { function_return_pins: (function_return_pins ?? []) as readonly PinDef[] }
  const reference = { ...referenceTo(trigger), custom_out_pins }
  if (slot) {
    const chosen = caller.selected_functions ?? []
    const selected_functions = [...chosen]
    selected_functions[placeOf(slot, chosen)] = { ...reference, ...results }
    return { ...caller, selected_functions, custom_pins: buildParallelInPins(selected_functions) }
  }
  const user = scenery.records.get(caller.out_pins[0]?.action_guid ?? '')?.type ?? ''
  const called: FunctionRef = {
    ...(caller.pre_function as object | undefined),
    ...reference,
    ...(!BY_FIELD.includes(user) && results),
  }
  const block = { ...caller, function: called }
  return { ...block, custom_pins: parameterPins(trigger, block, scenery) }
}

const idsOf = (pins: readonly PinDef[] | undefined): unknown[] => (pins ?? []).map((pin) => pin?.id)

/**
 * Makes a block call a function, in one of its slots if it has several. Chosen again, a function brings its current
 * pins. Wires to pins that are gone are removed on both of their blocks.
 */
export function callFunction(
  caller: ActionRecord,
  trigger: ActionRecord,
  scenery: Scenery,
  slot?: number,
): ActionRecord[] {
  const block = calling(caller, trigger, scenery, slot)
  const definition = scenery.typeOf(caller.type)
  const had = { in: idsOf(caller.custom_pins), out: idsOf(caller.function?.function_return_pins) }
  const has = {
    in: idsOf([...(definition?.in_pins ?? []), ...(block.custom_pins ?? [])]),
    out: idsOf([...(definition?.out_pins ?? []), ...(block.function?.function_return_pins ?? [])]),
  }
  const isGone = (id: string, side: Side) => had[side].includes(id) && !has[side].includes(id)
  return renamePins(block, scenery.records, (id, side) => (isGone(id, side) ? null : id))
}
