import { isBuilt } from '../../model/component-blocks'
import type { ActionRecord, ActionTypeDefinition, FieldRef, PinDef, PinEnd, Side } from '../../model/records'
import { pinSuffix } from '../../model/pins'
import { opposite } from '../../model/wires'

type Pin = Pick<PinDef, 'id' | 'type'>

/** A block that a new one brings with it, wired to one of its pins. */
export interface SubBlock {
  readonly id: string
  readonly method?: Side
  readonly action_type: string
  readonly body?: Partial<ActionRecord>
  readonly auto_create_subtype?: readonly SubBlock[]
}

/** A block type with the settings that matter for new blocks. */
export type NewBlockType = ActionTypeDefinition & {
  readonly type_selector?: boolean
  readonly field_forced_type?: readonly string[]
  readonly require_redis_key_selector?: boolean
  readonly component_name?: string
  readonly template_guid?: string
  readonly auto_create_subtype?: readonly SubBlock[]
}

const takes = ({ field_forced_type: types }: NewBlockType, type: string): boolean =>
  !types?.length || types.some((taken) => taken.replace('files', 'file') === type.replace('files', 'file'))

/** Whether a block of this type gets a pin for the wire only when one is added. */
const growsFor = ({ pin, method }: PinEnd, { create_more_pins, in_pins }: NewBlockType): boolean =>
  method === 'out' && create_more_pins === pin.type && !in_pins?.some(({ type }) => type === pin.type)

/** The settings that a new block takes over from the block at the other end of its wire. */
export function takenOver({ action, pin, method }: PinEnd, definition: NewBlockType): Partial<ActionRecord> {
  const { bp_field_type, storages, redis_key, bp_fields } = action
  if (method === 'out') {
    const isFlow = pin.type === 'flow'
    return {
      ...(['object', 'array'].includes(pin.type) && definition.type_selector && bp_field_type && { bp_field_type }),
      ...(isFlow && definition.require_storage_selector && storages && { storages: [...storages] }),
      ...(isFlow && definition.require_redis_key_selector && redis_key ? { redis_key } : {}),
      ...(growsFor({ action, pin, method }, definition) && { extended_pins: 1 }),
    }
  }
  if (feedsChosenType(pin, definition)) return { bp_field_type: pin.type }
  const field = bp_fields?.find((ref) => ref.field === pin.id)
  const isField = action.type === 'state_form_fields' && pin.type === 'state' && definition.field_selector
  return isField && field && takes(definition, field.type) ? chosenField(field) : {}
}

const chosenField = (ref: FieldRef): Partial<ActionRecord> => ({
  bp_fields: [ref],
  bp_field_type: ref.type,
  bp_field: ref.field,
  bp_field_guid: ref.guid,
})

/** Whether the block has an out-pin of the type that is chosen in it. */
const feedsChosenType = ({ type }: Pin, definition: NewBlockType): boolean =>
  Boolean(definition.type_selector) && definition.field_selector_type === 'out' && takes(definition, type)

/** The pin of the new block that meets the wire. `wanted` counts only if the type itself has none that fits. */
export function meetingPin(
  { pin, method }: PinEnd,
  definition: NewBlockType,
  { type, bp_field_type }: Pick<ActionRecord, 'type' | 'bp_field_type'>,
  wanted?: Pin,
): Pin | undefined {
  const fitting = definition[`${opposite(method)}_pins`]?.find((own) => own.type === pin.type)
  if (fitting) return fitting
  if (type === 'object_field_getter' && bp_field_type) return { type: bp_field_type, id: bp_field_type }
  return method === 'in' && feedsChosenType(pin, definition) ? { type: pin.type, id: pin.type } : wanted
}

/**
 * A pin that the type doesn't name but the block has: of a component those that follow from what it shows, of others
 * one that was added for the wire.
 */
export function ownPin(end: PinEnd, block: ActionRecord, definition: NewBlockType): Pin | undefined {
  const { type } = end.pin
  if (growsFor(end, definition)) return { type, id: type + pinSuffix(block, 0) }
  const pins = block[end.method === 'out' ? 'custom_pins' : 'custom_out_pins']
  return isBuilt(block) ? pins?.find((pin) => pin.type === type) : undefined
}
