import type { PinChange } from './pin-changes'
import type { ActionRecord, PinDef, PinEntry } from './records'

type Records = ReadonlyMap<string, ActionRecord>

/** Changed blocks on top of the present ones, while a change is worked out. */
function createPlan(changed: readonly ActionRecord[], records: Records) {
  const plan = new Map(changed.map((block) => [block._meta.guid, block]))
  const get = (guid = '') => plan.get(guid) ?? records.get(guid)
  const put = (block: ActionRecord) => void plan.set(block._meta.guid, block)

  /** Changes wires from a block's out-pins, on both ends. */
  function changeOutWires(guid: string, isMeant: (wire: PinEntry) => boolean, change: Partial<PinEntry>): void {
    const block = get(guid)!
    for (const wire of block.out_pins.filter(isMeant)) {
      const other = get(wire.action_guid)
      const isOtherEnd = (entry: PinEntry) =>
        entry.action_guid === guid && entry.in_id === wire.in_id && entry.out_id === wire.out_id
      if (other)
        put({ ...other, in_pins: other.in_pins.map((entry) => (isOtherEnd(entry) ? { ...entry, ...change } : entry)) })
    }
    put({ ...block, out_pins: block.out_pins.map((entry) => (isMeant(entry) ? { ...entry, ...change } : entry)) })
  }

  return { get, put, changeOutWires, blocks: () => [...plan.values()] }
}

/** The pins of a filter. It takes one value or a range, so the pin that is wired first hides the other kind. */
const filterPins = (type: string): PinDef[] =>
  [
    { id: 'filterval', state: 'value', hide_when_filled: ['gt', 'lt'] },
    { id: 'gt', state: 'greater than', hide_when_filled: 'filterval' },
    { id: 'lt', state: 'less than', hide_when_filled: 'filterval' },
  ].map((pin) => ({ ...pin, type, optional: true, required: false }))

/** Chooses the type of data on which a block works. Wires and called functions get the new type too. */
export const chooseBPPinType =
  (type: string, subtype = ''): PinChange =>
  ({ block, records }) => {
    // For a list the type of its elements has to be chosen first.
    if (type === 'array' && !subtype) return []
    const { bp_field_type_subtype: _, ...others } = block
    const chosen = {
      ...(others as ActionRecord),
      bp_field_type: type,
      ...(subtype && { bp_field_type_subtype: subtype }),
      ...(block.type === 'uicomponent_datatable_filter_activate' && { custom_pins: filterPins(type) }),
    }
    const plan = createPlan([chosen], records)
    plan.changeOutWires(chosen._meta.guid, (wire) => wire.type === 'array', { type_subtype: type })

    const caller = plan.get(block.out_pins.find((wire) => wire.type === 'execute_function')?.action_guid)
    const called = plan.get(caller?.function?._meta?.guid)
    const pre_custom_out_pins = called?.pre_custom_out_pins?.map((pin) => (pin.selected_type ? { ...pin, type } : pin))
    if (called && pre_custom_out_pins) plan.put({ ...called, pre_custom_out_pins })
    return withReducedTypes(plan.blocks(), records)
  }

/** Adds the functions that reduce a list if their callers were changed: they get the type of its elements. */
export function withReducedTypes(changed: readonly ActionRecord[], records: Records): ActionRecord[] {
  const plan = createPlan(changed, records)
  for (const { type: kind, in_pins, out_pins } of changed) {
    if (kind !== 'function_reduce') continue
    const type = in_pins.find(({ in_id }) => in_id === 'array')?.type_subtype || 'value'
    for (const wire of out_pins) {
      const caller = wire.type === 'execute_function' ? plan.get(wire.action_guid) : undefined
      if (!caller) continue
      plan.put({ ...caller, pre_function: { ...(caller.pre_function as object | undefined), array_type: type } })
      const called = plan.get(caller.function?._meta?.guid)
      if (called?.type !== 'trigger_custom_function') continue
      const typed = (pin: PinDef) => (pin.id === 'value' ? { ...pin, type } : pin)
      const pre_custom_out_pins = called.pre_custom_out_pins?.map(typed)
      plan.put({ ...called, ...(pre_custom_out_pins && { pre_custom_out_pins }) })
      plan.changeOutWires(called._meta.guid, ({ out_id }) => out_id === 'value', { type })
    }
  }
  return plan.blocks()
}
