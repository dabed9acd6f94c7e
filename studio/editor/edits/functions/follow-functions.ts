import { isFunctionReturn } from '../../model/block-kinds'
import {
  CALLING_WIRES,
  functionAround,
  functionsAbove,
  isExecuting,
  isFunction,
  parameterPins,
  requirementOf,
  returnPins,
  returnPinsOn,
  type Scenery,
} from '../../model/function-pins'
import { hasPin } from '../../model/own-pins'
import { renamePins } from '../../model/pin-changes'
import { withReducedTypes } from '../../model/pin-type'
import type { ActionRecord, PinDef, Side } from '../../model/records'
import { entriesOf, idOf } from '../../model/wires'
import { matchExecuteFunctionFromTrigger } from './pending-wire'
import { createPlan, isSame, type Plan } from './plan'

/** The pins that functions on other blueprints have to offer, by the function's guid. */
export type Required = ReadonlyMap<string, readonly PinDef[]>

export interface Followed {
  /** The edited blocks, and all others that change because of them. */
  readonly blocks: readonly ActionRecord[]
  readonly elsewhere: Required
}

/** Fields that matter to functions. An edit of any other has no effect on other blocks. */
const TELLING = [
  'in_pins',
  'out_pins',
  'custom_pins',
  'custom_out_pins',
  'pre_custom_out_pins',
  'function_return_pins',
  'function',
  'event',
  'is_public',
  'bp_field_type',
  'bp_fields',
  'tmp_pin_out',
]

const wiredBy = (block: ActionRecord | undefined, isMeant: (type: unknown) => boolean): string[] =>
  [...(block?.in_pins ?? []), ...(block?.out_pins ?? [])].flatMap(({ type, action_guid }) =>
    action_guid && isMeant(type) ? action_guid : [],
  )
const isCalling = (type: unknown) => CALLING_WIRES.includes(type)
const isFlow = (type: unknown) => type === 'flow'

/** Removes the wires of pins that a block no longer has, on both ends. */
function cutWires({ now, put }: Plan, guid: string, side: Side, gone: readonly string[]): void {
  const block = now.records.get(guid)!
  // The block may still have a pin of that name, by its type or from a caller.
  const isGone = (id: string | undefined) =>
    id !== undefined && gone.includes(id) && !hasPin(block, now.typeOf(block.type) ?? {}, side, id)
  if (!entriesOf(block, side).some((entry) => isGone(idOf(entry, side)))) return
  renamePins(block, now.records, (id, at) => (at === side && isGone(id) ? null : id)).forEach(put)
}

/**
 * Works out which pins called functions have to offer. That may depend on the block to which the caller is wired, so
 * its neighbours are looked at too.
 */
function updateFunctionCustomRequirements({ before, now, set }: Plan, edited: readonly string[]): Required {
  const elsewhere = new Map<string, readonly PinDef[]>()
  const near = edited.flatMap((guid) => [before, now].flatMap(({ records }) => wiredBy(records.get(guid), isCalling)))
  for (const guid of new Set([...edited, ...near])) {
    const [was, caller] = [before.records.get(guid), now.records.get(guid)]
    const called = caller?.function?._meta?.guid
    const required = caller && !caller.is_removed && requirementOf(caller, now)
    if (!called || !required) continue
    const isOfSame = was?.function?._meta?.guid === called
    if (isOfSame && isSame(requirementOf(was, before), required)) continue
    if (required.custom_in_pins) set(guid, { custom_in_pins: required.custom_in_pins })
    if (now.records.has(called)) set(called, { pre_custom_out_pins: required.pins })
    else elsewhere.set(called, required.pins)
  }
  return elsewhere
}

/** Gives all returns and triggers of a function the same list of pins. Answers the functions that share it. */
function resetFunctionReturnPins(plan: Plan, trigger: string): readonly string[] {
  const { before, now, set } = plan
  const { records } = now
  const { triggers, returns } = functionAround(trigger, records)
  const ends = returns.map((guid) => records.get(guid)!)
  const pinsBefore = ({ _meta }: ActionRecord) => (before.records.get(_meta.guid)?.custom_pins ?? []).filter(Boolean)
  const edited = ends.filter((end) => !isSame(end.custom_pins, pinsBefore(end)))
  // A pin that was removed from one return still stands on the others, and must not come back from there.
  const hasPin = ({ custom_pins }: ActionRecord, id: string) => custom_pins?.some((pin) => pin?.id === id)
  const gone = edited.flatMap((end) => pinsBefore(end).filter(({ id }) => !hasPin(end, id)))
  const pins = returnPins(ends, edited).filter(({ id }) => !gone.some((pin) => pin.id === id))
  for (const end of ends) set(end._meta.guid, { custom_pins: returnPinsOn(end, pins) })
  for (const guid of triggers) set(guid, { function_return_guids: returns, function_return_pins: pins })

  const taken = gone.map(({ id }) => id)
  const callers = [...records.values()].filter(
    (block) => isExecuting(block) && triggers.includes(block.function?._meta?.guid ?? ''),
  )
  for (const guid of returns) cutWires(plan, guid, 'in', taken)
  for (const { _meta } of callers) cutWires(plan, _meta.guid, 'out', taken)
  return triggers
}

function resetAll(plan: Plan, triggers: Iterable<string>): void {
  const done = new Set<string>()
  for (const trigger of triggers)
    if (!done.has(trigger)) for (const guid of resetFunctionReturnPins(plan, trigger)) done.add(guid)
}

interface News {
  readonly name: boolean
  readonly parameters: boolean
  /** Ids of parameters that were removed. */
  readonly gone: readonly string[]
  readonly returns: boolean
  readonly access: boolean
}

function updateCallerFunctions(plan: Plan, trigger: ActionRecord, news: News): void {
  const { now, set } = plan
  const { event, function_return_pins: results = [], is_public } = trigger
  for (const caller of Array.from(now.records.values())) {
    if (caller.function?._meta?.guid !== trigger._meta.guid || caller.is_removed) continue
    const hasOtherAccess = !caller.function.is_public !== !is_public
    set(caller._meta.guid, {
      ...(news.parameters && event && { custom_pins: parameterPins(trigger, caller, now) }),
      function: {
        ...caller.function,
        ...(news.name && event && { event }),
        ...(news.returns && isExecuting(caller) && { function_return_pins: results as readonly PinDef[] }),
        ...(news.access && hasOtherAccess && caller.type === 'function_custom_execute' && { is_public }),
      },
    })
    if (event) cutWires(plan, caller._meta.guid, 'in', news.gone)
  }
}

export const parametersOf = (trigger?: ActionRecord): string[] =>
  (trigger?.custom_out_pins ?? []).flatMap((pin) => pin?.id ?? [])

/** The changes of a function that matter to its callers. */
function newsOf(trigger: ActionRecord, was: ActionRecord | undefined): News {
  const isNews = (key: string) => !isSame(was?.[key], trigger[key])
  const left = parametersOf(trigger)
  return {
    gone: parametersOf(was).filter((id) => !left.includes(id)),
    name: isNews('event'),
    parameters: isNews('custom_out_pins') || isNews('pre_custom_out_pins') || !was?.event !== !trigger.event,
    returns: isNews('function_return_pins'),
    access: isNews('is_public'),
  }
}

/** Adds to an edit all that follows from it for the pins of functions. Both are one step to undo, and one write. */
export function followFunctions(edited: readonly ActionRecord[], before: Scenery, username: string): Followed {
  const telling = edited.flatMap((after) => {
    const was = before.records.get(after._meta.guid)
    return was && TELLING.some((key) => was[key] !== after[key]) ? { was, after, guid: after._meta.guid } : []
  })
  if (!telling.length) return { blocks: edited, elsewhere: new Map() }

  const plan = createPlan(before, edited)
  const elsewhere = updateFunctionCustomRequirements(
    plan,
    telling.map(({ guid }) => guid),
  )
  for (const block of withReducedTypes(plan.blocks(), before.records)) plan.set(block._meta.guid, block)

  const flowing = telling.filter(({ was, after }) => {
    const hasOtherPins = isFunctionReturn(after) && !isSame(was.custom_pins, after.custom_pins)
    return hasOtherPins || !isSame(wiredBy(was, isFlow), wiredBy(after, isFlow))
  })
  const scenes = [before.records, plan.now.records]
  resetAll(
    plan,
    flowing.flatMap(({ guid }) => scenes.flatMap((records) => functionsAbove(guid, records))),
  )

  for (const trigger of plan.blocks().filter(isFunction))
    updateCallerFunctions(plan, trigger, newsOf(trigger, before.records.get(trigger._meta.guid)))
  for (const block of plan.blocks()) matchExecuteFunctionFromTrigger(block, plan.now, username).forEach(plan.put)
  return { blocks: plan.blocks(), elsewhere }
}

/**
 * Brings the blocks of functions into line after two people have changed them at once, when each one's edit lacks what
 * follows from the other's. Each function comes with the parameters that it had, since a caller may have been wired to
 * one while it was removed.
 */
export function mendFunctions(
  triggers: ReadonlyMap<string, readonly string[]>,
  scenery: Scenery,
): readonly ActionRecord[] {
  const plan = createPlan(scenery, [])
  // Somebody may have removed and saved one.
  const standing = [...triggers].filter(([guid]) => scenery.records.has(guid))
  resetAll(
    plan,
    standing.map(([guid]) => guid),
  )
  for (const [guid, had] of standing) {
    const trigger = plan.now.records.get(guid)!
    const left = parametersOf(trigger)
    const gone = had.filter((id) => !left.includes(id))
    updateCallerFunctions(plan, trigger, { name: true, parameters: true, gone, returns: true, access: true })
  }
  return plan.blocks()
}
