import { requirementOf, type Scenery } from '../../model/function-pins'
import type { ActionRecord, FieldRef, PinDef, Position, Side } from '../../model/records'
import type { UnstoredAction } from '../../edits/drafts/make-block'

type Pin = Pick<PinDef, 'id' | 'type'>

/** A block that comes with a new function, to return its result or to read its input. */
export interface Companion {
  readonly fields: UnstoredAction
  /** The companion's place, from the function's own block. */
  readonly offset: Position
  /** The out-pin of the function's block, and the companion's pin to which it is wired. */
  readonly from: Pin
  readonly to: Pin
  /** The popup in which the companion asks the operator for its settings. */
  readonly asks?: string
}

/** How the calling block is wired to the block that runs the function, by the type of the calling block. */
const RUNNER_WIRES: Readonly<Record<string, readonly [side: Side, type: string]>> = {
  inpinfunction_select: ['out', 'inpinfunction'],
  inpinfunction_select_scoped: ['out', 'inpinfunction'],
  function_custom_execute_from_trigger: ['in', 'execute_function'],
}

interface Place {
  readonly runner: ActionRecord
  /** The id of the runner's pin for which the function is made. */
  readonly pin: string | undefined
  /** The pins that give the function its input. */
  readonly given: readonly PinDef[]
  readonly records: Scenery['records']
}

const FLOW: Pin = { id: 'flow', type: 'flow' }
const ending = (offset: Position, fields: UnstoredAction): Companion => ({ fields, offset, from: FLOW, to: FLOW })

/** A companion that reads the fields of the object which the function gets. */
function getter({ given }: Place, offset: Position, bp_fields?: readonly FieldRef[]): Companion[] {
  const from = given.find(({ type }) => type === 'object')
  const fields = { type: 'object_field_getter_multiple', ...(bp_fields && { bp_fields }) }
  const to = { id: 'object', type: 'object' }
  return from ? [{ fields, offset, from, to, ...(!bp_fields && { asks: 'bpfields' }) }] : []
}

const uiReturn = () => [ending([100, 700], { type: 'uicomponent_foreach_return' })]

/** For each pin of a table: the block type that ends the function, and the fields that name the table's columns. */
const TABLE_PINS: Readonly<Record<string, { readonly type: string; readonly columns: readonly string[] }>> = {
  rowrender: { type: 'uicomponent_rowrender_return', columns: ['co-fields-columns'] },
  'export-rowrender': { type: 'uicomponent_export_return', columns: ['export-columns', 'co-fields-columns'] },
}

/** Companions for a table's row, with the columns of the table. */
function rowOfTable(place: Place): Companion[] {
  const { runner, pin = '', records } = place
  const row = TABLE_PINS[pin]
  if (!row) return []
  const pins = runner.type === 'component_table_fields' ? ['fielddefinitions'] : row.columns
  const [columns] = pins.flatMap((id) => runner.in_pins.find(({ in_id }) => in_id === id)?.action_guid ?? [])
  const bp_fields = records.get(columns ?? '')?.bp_fields ?? []
  return [ending([0, 800], { type: row.type, bp_fields }), ...getter(place, [100, 300], bp_fields)]
}

/** Makes the companions, by the type of the block that runs the function. */
const COMPANIONS: Readonly<Record<string, (place: Place) => Companion[]>> = {
  fieldfunctions_get_single: uiReturn,
  fieldfunctions_get_multiple: uiReturn,
  component_datatable: rowOfTable,
  component_table_fields: rowOfTable,
  function_reduce({ given }) {
    const type = given.find(({ id }) => id === 'accumulator')?.type ?? 'value'
    return [ending([100, 700], { type: 'function_return', custom_pins: [{ type, state: type, id: type }] })]
  },
  uicomponent_foreach: (place) => [
    ending([70, 1000], { type: 'uicomponent_foreach_return' }),
    ...getter(place, [150, 300]),
  ],
  function_foreach: (place) => getter(place, [150, 300]),
}

/** The companions of a new function for this block. They depend on the block that will run the function. */
export function companionsFor(caller: ActionRecord, scenery: Scenery): Companion[] {
  const [side, type] = RUNNER_WIRES[caller.type] ?? []
  const wire = side && caller[`${side}_pins`].find((entry) => entry.type === type && entry.action_guid)
  const runner = wire && scenery.records.get(wire.action_guid!)
  if (!runner) return []
  const called = { ...caller, function: { ...(caller.pre_function as object | undefined) } }
  const given = requirementOf(called, scenery)?.pins ?? []
  const pin = side === 'out' ? wire.in_id : wire.out_id
  return COMPANIONS[runner.type]?.({ runner, pin, given, records: scenery.records }) ?? []
}
