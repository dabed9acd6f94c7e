import type { ActionRecord, FieldRef, PinDef } from './records'

/** Swaps an entry with its neighbour. Null if there is none. */
export function moveEntry<T>(list: readonly T[] | undefined, index: number, direction: -1 | 1): T[] | null {
  const [entry, other] = [list?.[index], list?.[index + direction]]
  if (!list || entry === undefined || other === undefined) return null
  return list.with(index, other).with(index + direction, entry)
}

/** Moves an entry to the place of another. */
export const dropEntry = <T>(list: readonly T[], from: number, to: number): T[] =>
  list.toSpliced(from, 1).toSpliced(to, 0, list[from]!)

/** Adds a typed text to a block's list. Numbers are kept as text too. Null if the list can't hold the text. */
export function addValue(block: ActionRecord, text: string): ActionRecord | null {
  if (block.type === 'array_values_numbers' && !Number.isFinite(Number(text))) return null
  return { ...block, fields: [...valuesOf(block), text] }
}

export const valuesOf = ({ fields }: ActionRecord): readonly unknown[] => (Array.isArray(fields) ? fields : [])

export interface NearbyFieldBlock {
  readonly guid: string
  readonly title: string
  readonly fields: readonly FieldRef[]
  readonly distance: number
  readonly preview: string
}

const FARTHEST = 2500
const LISTED = 12
const NAMED = 4

/** Blocks from which fields could be copied, the nearest first. */
export function getNearbyFieldBlocks(
  { _meta, position }: ActionRecord,
  blocks: Iterable<ActionRecord>,
  titleOf: (type: string) => string | undefined,
): NearbyFieldBlock[] {
  if (!position) return []
  const [top, left] = position
  return [...blocks]
    .flatMap(({ _meta: { guid }, position: at, bp_fields: fields, type }) => {
      if (guid === _meta.guid || !at || !fields?.length) return []
      const distance = Math.hypot(at[0] - top, at[1] - left)
      const names = fields.slice(0, NAMED).map(({ field }) => field)
      const preview = names.join(', ') + (fields.length > NAMED ? '…' : '')
      return { guid, title: titleOf(type) || type.replaceAll('_', ' ') || 'block', fields, distance, preview }
    })
    .filter(({ distance }) => distance <= FARTHEST)
    .toSorted((one, other) => one.distance - other.distance)
    .slice(0, LISTED)
}

type OfferedField = Partial<FieldRef> & { readonly _meta?: { readonly guid?: string } }

/** Adds the fields that the block doesn't have yet, and tells how many there were. */
export function mergeBpFields(
  block: ActionRecord,
  offered: readonly OfferedField[],
  wiredTo: WiredTo,
): { block: ActionRecord; added: number } {
  const fields = [...(block.bp_fields ?? [])]
  const had = fields.length
  for (const { field, type = '', type_subtype, guid: own, _meta } of offered) {
    const guid = own || _meta?.guid
    if (!field || fields.some((known) => (guid && known.guid === guid) || known.field === field)) continue
    fields.push({ field, type, ...(guid && { guid }), ...(type_subtype && { type_subtype }) })
  }
  const added = fields.length - had
  return { block: added ? updateFieldfunctions({ ...block, bp_fields: fields }, wiredTo) : block, added }
}

export function moveField(block: ActionRecord, index: number, direction: -1 | 1): ActionRecord | null {
  const bp_fields = moveEntry(block.bp_fields, index, direction)
  return bp_fields && { ...block, bp_fields }
}

/** Fields of the record that are about chosen fields. */
const OF_FIELDS = ['bp_field', 'bp_field_guid', 'bp_field_type', 'bp_field_type_subtype', 'bp_fields']
const withoutFields = (block: ActionRecord) =>
  Object.fromEntries(Object.entries(block).filter(([name]) => !OF_FIELDS.includes(name))) as unknown as ActionRecord

/** Height of the head's line for a field. When it goes the block moves down, so that its pins stay in place. */
const LINE = 28

export function removeMultipleBPField(block: ActionRecord, index: number, wiredTo: WiredTo): ActionRecord {
  const left = (block.bp_fields ?? []).toSpliced(index, 1)
  const [top, side] = block.position ?? []
  const moved = top === undefined || side === undefined ? {} : { position: [top + LINE, side] as const }
  const own = left.length ? { ...block, bp_fields: left } : withoutFields(block)
  return updateFieldfunctions({ ...own, ...moved }, wiredTo)
}

/** Finds the block to which an out-pin is wired. */
export type WiredTo = (block: ActionRecord, out_id: string) => ActionRecord | undefined

export const wiredIn =
  (records: ReadonlyMap<string, ActionRecord>): WiredTo =>
  ({ out_pins }, id) =>
    records.get(out_pins.find(({ out_id }) => out_id === id)?.action_guid ?? '')

const condition = (state: string): PinDef[] => [
  { id: 'condition', optional: true, required: false, state, type: 'condition' },
]
const REPLACED: Readonly<Record<string, PinDef[]>> = {
  component_card_basic_fields: condition('Replace Row'),
  component_table_fields: condition('Replace Column'),
}
const valueAndObject = (type: string): PinDef[] => [
  { type, state: 'Value', id: 'value' },
  { type: 'object', state: 'Object', id: 'object' },
]
const REQUIRED: Readonly<Record<string, (type: string) => PinDef[]>> = {
  component_card_basic_fields: valueAndObject,
  component_datatable: valueAndObject,
  component_table_fields: () => [{ type: 'object', state: 'Row', id: 'object' }],
}

/**
 * Updates the pins of a block that gives each of its fields a function. There is one for each field, and the block to
 * which they are wired decides what the functions get.
 */
export function updateFieldfunctions(block: ActionRecord, wiredTo: WiredTo): ActionRecord {
  if (!block.type.startsWith('fieldfunctions')) return block
  const { custom_pins: _, ...without } = block
  if (!block.bp_fields?.length) return without as ActionRecord
  const user = wiredTo(block, 'fieldfunctions')?.type ?? ''
  const replaced = REPLACED[user]
  const custom_pins = block.bp_fields.map(({ field, type }) => ({
    id: field,
    state: field,
    type: 'inpinfunction',
    ...(replaced && { custom_in_pins: replaced }),
    custom_function_required_pins: REQUIRED[user]?.(type) ?? [],
  }))
  return { ...block, custom_pins }
}
