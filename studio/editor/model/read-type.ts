import { isObject } from '#libs/values'
import { attributes, meta, pins } from './read-block'
import { always, asStored, flag, list, number, oneOf, readWhole, record, text } from './readers'
import type { ActionTypeDefinition, ComponentContent } from './records'

export type NamedType = ActionTypeDefinition & { readonly type: string }

const definition = record<ActionTypeDefinition>({
  type: text,
  _meta: meta,
  text,
  group: text,
  base_group: text,
  deprecated: flag,
  in_pins: pins,
  out_pins: pins,
  custom_function_required_pins: pins,
  create_more_pins: text,
  create_more_pins_take_over_incoming_state: flag,
  add_elseif_pins: flag,
  duplicate_bpfields: flag,
  field_selector: flag,
  field_selector_type: oneOf('in', 'out', 'both'),
  field_selector_type_top: flag,
  field_selector_type_take_over_incoming_state: flag,
  field_selector_type_pin_type: text,
  field_selector_type_pin_required: flag,
  field_selector_type_pin_custom_function_required_pins: pins,
  field_allow_multiple: flag,
  field_forced_type: list(text),
  available_types: list(text),
  field_render_in_pins_per_field: pins,
  choose_functions_max: number,
  require_storage_selector: flag,
  require_field_selector: flag,
  html: text,
  contents: list(record<ComponentContent>({ content: always(text, ''), type: text, state: text, element: text })),
  attributes,
  styling: attributes,
})

/** Reads a block type from the cluster or this device. Null for a row that is none. */
export const readType = (row: unknown): NamedType | null =>
  isObject(row) && typeof row.type === 'string' && row.type ? (readWhole(definition, row) as NamedType) : null

/** The type as it is kept on this device, with everything that couldn't be read: a later studio may read more of it. */
export const storedType = (type: NamedType): NamedType => asStored(definition, type)
