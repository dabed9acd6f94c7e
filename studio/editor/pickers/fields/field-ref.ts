import { isObject } from '#libs/values'
import { updateFieldfunctions, type WiredTo } from '../../model/fields'
import { text } from '../../model/readers'
import type { ActionRecord, ActionTypeDefinition, FieldRef } from '../../model/records'
import type { Fields } from '../block-change'

/** What a field's name may be: one readable line, since pins are named after it. */
const NAME = /^(?=.*\S)\P{C}{1,250}$/u
const TYPE = /^[a-z]\w{0,50}$/i
const fitting = (value: unknown, form: RegExp) => (form.test(text(value) ?? '') ? text(value) : undefined)

/** Reads a field from the cluster or a clipboard; null if it is none. */
export function readFieldRef(stored: unknown): FieldRef | null {
  if (!isObject(stored)) return null
  const { _meta, sub_type } = stored
  const [field, type] = [fitting(stored.field, NAME), fitting(stored.type, TYPE)]
  const guid = fitting(stored.guid ?? (isObject(_meta) ? _meta.guid : undefined), NAME)
  const type_subtype = fitting(stored.type_subtype ?? sub_type, TYPE)
  return field && type ? { field, type, ...(guid && { guid }), ...(type_subtype && { type_subtype }) } : null
}

export const readFieldRefs = (stored: unknown): FieldRef[] =>
  Array.isArray(stored) ? stored.flatMap((entry) => readFieldRef(entry) ?? []) : []

/** Whether two references mean one field. The name is enough, since a block can't have two pins of one name. */
export const isSameField = (one: FieldRef, other: FieldRef): boolean =>
  one.field === other.field || (one.guid !== undefined && one.guid === other.guid)

const LISTS = new Set<unknown>(['component_input_array', 'component_input_fields'])

export const takesSeveral = ({ sub_type }: ActionRecord, definition: ActionTypeDefinition = {}): boolean =>
  definition.field_allow_multiple === true || LISTS.has(sub_type)

const NO_SINGLE: Fields = {
  bp_field: undefined,
  bp_field_guid: undefined,
  bp_field_type: undefined,
  bp_field_type_subtype: undefined,
}

const withPins = (block: ActionRecord, fields: Fields, wiredTo: WiredTo): Fields => ({
  custom_pins: updateFieldfunctions({ ...block, ...fields }, wiredTo).custom_pins,
  ...fields,
})

/** Adds the field to the block, or removes it if the block has it. */
export function pickField(block: ActionRecord, ref: FieldRef, isOneOfSeveral: boolean, wiredTo: WiredTo): Fields {
  const { bp_fields: held = [], bp_field_type, type: blockType } = block
  const { field, guid, type, type_subtype: bp_field_type_subtype } = ref
  const others = held.filter((one) => !isSameField(one, ref))
  const isHeld = others.length < held.length
  const single = { bp_field: field, bp_field_guid: guid, bp_field_type: type, bp_field_type_subtype }
  const several = { bp_fields: isHeld ? others : [...held, ref], bp_field_type_subtype }
  const one = isHeld ? { bp_fields: undefined, ...NO_SINGLE } : { bp_fields: [ref], ...single }
  // The pins and value of a filter have the type of its field, so another type empties them.
  const isOtherFilter = blockType === 'datatablefilter_basic' && bp_field_type !== type
  return {
    ...withPins(block, isOneOfSeveral ? several : one, wiredTo),
    ...(isOtherFilter && { custom_pins: [], value: undefined }),
  }
}

/** Removes a field that is gone from the cluster. A block that doesn't use it stays as it is. */
export function loseField(block: ActionRecord, ref: FieldRef, wiredTo: WiredTo): Fields {
  const { bp_fields: held = [], bp_field: field = '', bp_field_type: type = '', bp_field_guid } = block
  const others = held.filter((one) => !isSameField(one, ref))
  const isSingle = isSameField({ field, type, guid: text(bp_field_guid) }, ref)
  if (others.length === held.length && !isSingle) return {}
  return withPins(block, { bp_fields: others.length ? others : undefined, ...(isSingle && NO_SINGLE) }, wiredTo)
}
