import { isObject } from '#libs/values'
import {
  always,
  anything,
  asStored,
  flag,
  list,
  number,
  onlyTrue,
  readWhole,
  record,
  text,
  type Reader,
} from './readers'
import type {
  ActionRecord,
  ComponentAttribute,
  ContentPin,
  FieldRef,
  FunctionRef,
  PinDef,
  PinEntry,
  Position,
  RecordMeta,
} from './records'

/** The largest number of extra pins that is read. More than anybody wires would freeze the page. */
export const MOST_PINS = 1000
const within =
  (least: number, most: number): Reader<number | undefined> =>
  (stored) => {
    const value = number(stored)
    return value !== undefined && value >= least && value <= most ? value : undefined
  }
const count = within(0, MOST_PINS)
/** The size of a frame. One that is larger than the canvas would freeze the page too. */
const size = within(1, 100_000)
const name = always(text, '')
const texts = list(text)
/** Whether a coordinate is small enough for exact pixels. */
const isPlace = (at: unknown): boolean => typeof at === 'number' && Math.abs(at) < 1e9
const position: Reader<Position | undefined> = (stored) =>
  Array.isArray(stored) && stored.length === 2 && stored.every(isPlace) ? (stored as [number, number]) : undefined

export const meta = record<RecordMeta>({
  guid: name,
  entity: number,
  created: number,
  updated: number,
  removed: number,
  update_hash: text,
})

export const pins: Reader<readonly PinDef[] | undefined> = (stored) => pinList(stored)
const pinList = list(
  record<PinDef>({
    id: name,
    type: name,
    type_subtype: text,
    state: text,
    info: text,
    required: flag,
    optional: flag,
    deprecated: flag,
    deprecated_from_version: number,
    hide_when_filled: (stored) => (Array.isArray(stored) ? texts(stored) : text(stored)),
    hide_unused: flag,
    show_when_filled: text,
    use_on_selected_type: text,
    take_over_incoming_state: flag,
    custom_in_pins: pins,
    custom_function_required_pins: pins,
    is_field: onlyTrue,
  }),
)

const entry = record<PinEntry>({
  in_id: text,
  out_id: text,
  action_guid: text,
  type: text,
  type_subtype: text,
  skip_custom_pins: number,
  dragging: onlyTrue,
  value: anything,
})
/** A pin's entries. A wire without a type gets an empty one, since it is a wire all the same. */
const entries = list((stored) => {
  const read = entry(stored)
  return read?.action_guid && read.type === undefined ? { ...read, type: '' } : read
})

const field = record<FieldRef>({ field: name, type: name, type_subtype: text, guid: text, state: text })

const called = record<FunctionRef>({
  _meta: meta,
  event: text,
  is_public: flag,
  blueprint_guid: text,
  function_return_pins: pins,
  custom_out_pins: pins,
  unsaved: record<NonNullable<FunctionRef['unsaved']>>({ event: text, blueprint_guid: text }),
})

export const attributes = list(
  record<ComponentAttribute>({
    element: text,
    key: text,
    attribute: text,
    exposed: flag,
    custom: flag,
    type: text,
    value: anything,
  }),
)

const block = record<ActionRecord>({
  _meta: always(meta, { guid: '' }),
  type: name,
  blueprint_guid: text,
  active: flag,
  position,
  width: size,
  height: size,
  in_pins: always(entries, []),
  out_pins: always(entries, []),
  custom_pins: pins,
  custom_in_pins: pins,
  custom_out_pins: pins,
  pre_custom_out_pins: pins,
  custom_function_required_pins: pins,
  sub_type: text,
  attributes,
  styling: attributes,
  content_pins: list(
    record<ContentPin>({ content: text, type: text, state: text, extended_pins: count, duplicate_count: count }),
  ),
  html: text,
  extended_pins: count,
  out_extended_pins: count,
  options: texts,
  function: called,
  modal: called,
  // Unreadable entries become null instead of being left out, since pins are named after the places in this list.
  selected_functions: list((stored) => called(stored) ?? null),
  bp_fields: list(field),
  bp_field: text,
  bp_field_type: text,
  bp_field_type_subtype: text,
  storages: texts,
  outlet: text,
  event: text,
  value: anything,
  label: text,
  is_public: flag,
  modified_user: text,
  is_created: flag,
  is_removed: flag,
})

/** Reads a block of the cluster as the working copy that the canvas shows. Null for a row that is no block. */
export function readBlock(row: unknown): ActionRecord | null {
  if (!isObject(row) || !isObject(row._meta) || typeof row._meta.guid !== 'string') return null
  const draft = isObject(row.unsaved) ? row.unsaved : row
  if (typeof draft.type !== 'string' || !draft.type) return null
  const { in_pins, out_pins } = draft
  const stored = { ...draft, _meta: row._meta, in_pins: entriesIn(in_pins), out_pins: entriesIn(out_pins) }
  if ('unsaved' in stored) delete stored.unsaved
  return readWhole(block, stored)
}

/**
 * Whether a value is a real entry of a pin. Marks of dragged wires are none, and neither is anything that isn't an
 * object. The cluster refuses the latter and refers to entries by their places, so they are left out of writes.
 */
const isEntry = (entry: unknown): boolean => isObject(entry) && !entry.dragging
const entriesIn = (pins: unknown = []): unknown =>
  Array.isArray(pins) && !pins.every(isEntry) ? pins.filter(isEntry) : pins

/** The block as the cluster stores it, with everything that this studio couldn't read. */
export const storedBlock = (whole: Partial<ActionRecord>): Partial<ActionRecord> => asStored(block, whole)

/** The block for a write: as it is stored, without the search words of this window. */
export function cleanForWrite(copy: Partial<ActionRecord>): Partial<ActionRecord> {
  const { searchresults: _, ...written } = storedBlock(copy)
  return written
}
