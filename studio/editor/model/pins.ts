import { FROM_TRIGGER } from './block-kinds'
import { isBuilt } from './component-blocks'
import { isFormat } from './pin-format'
import { incomingText, type Neighbours } from './pin-labels'
import type { ActionRecord, ActionTypeDefinition, FieldRef, PinDef, PinEntry, Side } from './records'
import { entriesOf, idOf, isPinLiteral, isWire } from './wires'

/** A pin as its block shows it. */
export interface VisiblePin extends PinDef {
  /** The name as it is shown. */
  readonly label: string
  /** The entry that occupies the pin: a wire, a constant or the mark of a wire that is being dragged. */
  readonly connected: PinEntry | null
  /** The constant that an in-pin holds. */
  readonly inline: { readonly value: unknown } | null
  /** The text of an in-pin about the other end of its wire. */
  readonly incoming: string
}

export interface PinContext {
  readonly block: ActionRecord
  readonly definition: ActionTypeDefinition
  readonly coreVersion: number
  /** Whether the block is the only selected one. It then shows pins that are otherwise hidden while unused. */
  readonly active: boolean
  /** Without it pins are not labelled by the blocks to which they are wired. */
  readonly neighbours?: Neighbours
}

/** Blocks made before 13 November 2018 number their extra pins without zeros in front. */
const PADDED_SINCE = 1_542_099_235
const OUTLET_ONLY = [
  'uicomponent_dynamic_content_update',
  'uicomponent_modal',
  'uicomponent_modal_default',
  'uicomponent_notification',
]

/** Stands in for a type that the cluster no longer has, so that wired pins stay visible. */
export const removedType = (block: ActionRecord): ActionTypeDefinition => ({
  type: block.type,
  group: '$$REMOVED BLOCKS',
  base_group: '$$REMOVED',
  deprecated: true,
  in_pins: block.in_pins.map(({ in_id = '', type = '' }) => ({ id: in_id, state: in_id, type })),
  out_pins: block.out_pins.map(({ out_id = '', type = '' }) => ({ id: out_id, state: out_id, type })),
})

/** The pins of one side, in drawing order: those of the type, of the block's own lists, and of its choices. */
export function getPinsAtAction(side: Side, context: PinContext): VisiblePin[] {
  const { block, definition, coreVersion, neighbours = () => undefined } = context
  const entries = entriesOf(block, side)
  const isHeld = (id: string) => entries.some((entry) => idOf(entry, side) === String(id))

  let pins: PinDef[] = (definition[`${side}_pins`] ?? [])
    .filter((pin) => isHeld(pin.id) || isOffered(pin, context, isHeld))
    .map((pin) => ((pin.deprecated_from_version ?? 0) > coreVersion ? { ...pin, deprecated: false } : pin))
  pins.push(...(side === 'in' ? ownInPins(context, isHeld) : ownOutPins(context)))
  if (block.type === FROM_TRIGGER) pins = pins.filter(({ type }) => isFreeFromTrigger(type, side, block))
  pins = withChosenType(side, context, pins)
  pins.push(...fieldPins(side, context, isHeld))
  if (isBuilt(block)) pins.push(...pinsThatWent(entries, side, pins))

  return pins.flatMap((pin) => {
    const connected = entries.find((entry) => idOf(entry, side) === String(pin.id)) ?? null
    if (!connected && (pin.deprecated || (side === 'in' && isReplacedBySetting(pin, context)))) return []
    if (!isFormat(pin, side, block, definition)) return []
    const label = pinLabel(pin, context)
    if (side === 'out' || !connected) return { ...pin, label, connected, inline: null, incoming: '' }
    const inline = isPinLiteral(connected) ? { value: connected.value } : null
    return { ...pin, label, connected, inline, incoming: incomingText(pin, connected, neighbours) }
  })
}

/** Pins that are wired but gone, as after a change of the component. They stay, so that the wires can be removed. */
function pinsThatWent(entries: readonly PinEntry[], side: Side, pins: readonly PinDef[]): PinDef[] {
  const known = new Set(pins.map(({ id }) => String(id)))
  return entries.filter(isWire).flatMap((wire) => {
    const id = idOf(wire, side)!
    return known.size < known.add(id).size ? [{ id, state: id, type: wire.type }] : []
  })
}

/** A pin's label, with capital letters. Names of fields and cases stay as the operator typed them. */
function pinLabel({ state = '', is_field }: PinDef, { block, definition }: PinContext): string {
  const text = state.trim()
  if (is_field || definition.add_switch_pins || block.type === 'uicomponent_switch') return text
  return text.replace(/(^|\s)\p{Ll}/gu, (start) => start.toUpperCase())
}

/**
 * Whether a function pin of this side is free. The block is either told when to run its function, or hands the function
 * on, so a wire on one side hides the other.
 */
function isFreeFromTrigger(type: string, side: Side, { in_pins, out_pins }: ActionRecord): boolean {
  const isTold = in_pins.some((entry) => entry.type === 'execute_function')
  return side === 'out' ? !isTold : isTold || !out_pins.length || type !== 'execute_function'
}

type Held = (id: string) => boolean

const hidesWhenFilled = ({ hide_when_filled }: PinDef, isHeld: Held) =>
  hide_when_filled !== undefined && [hide_when_filled].flat().some((id) => isHeld(id as string))

function isOffered(pin: PinDef, { block, active }: PinContext, isHeld: Held): boolean {
  if (hidesWhenFilled(pin, isHeld) || (pin.hide_unused && !active)) return false
  if (pin.show_when_filled && !isHeld(pin.show_when_filled)) return false
  if (pin.use_on_selected_type && pin.use_on_selected_type !== block.bp_field_type) return false
  return pin.id !== 'uniqueid' || !OUTLET_ONLY.includes(block.type) || Boolean(block.outlet)
}

/** Whether a setting of the block replaces an in-pin. */
const isReplacedBySetting = ({ id }: PinDef, { block, definition }: PinContext): boolean =>
  Boolean(
    (definition.require_storage_selector && block.storages?.length && (id === 'storage' || id === 'co-storage')) ||
    (definition.require_field_selector && block.bp_fields && id === 'fielddefinitions'),
  )

function ownInPins(context: PinContext, isHeld: Held): PinDef[] {
  const { block, definition } = context
  const pins = [
    ...(block.custom_in_pins ?? []),
    ...(block.custom_pins ?? []).filter((pin) => pin && !hidesWhenFilled(pin, isHeld)),
  ]
  if (!definition.duplicate_bpfields) pins.push(...numberedPins('in', context, block.extended_pins ?? 0))
  if (definition.field_render_in_pins_per_field && block.bp_fields) pins.push(...pinsPerField(context))
  return pins
}

function ownOutPins(context: PinContext): PinDef[] {
  const { block, definition } = context
  const cases = block.type === 'switch' ? (block.options ?? []) : []
  const slots = definition.choose_functions_max ? (block.selected_functions ?? []).filter((slot) => slot !== null) : []
  return [
    ...cases.map((text) => ({ type: 'flow', state: text, id: `flow_${text}` })),
    ...(block.pre_custom_out_pins ?? []),
    ...(block.custom_out_pins ?? []),
    ...(block.function?.function_return_pins ?? []),
    ...slots.map(({ function_return_pins, event }, index) => ({
      type: function_return_pins?.[0]?.type ?? 'value',
      state: event || `Result ${index + 1}`,
      id: `result_${index + 1}`,
    })),
    ...numberedPins('out', context, numberedOutPins(context)),
  ]
}

/** Whether the type has numbered in-pins and out-pins that belong together. */
export const isFlowElseif = ({ add_elseif_pins, out_pins }: ActionTypeDefinition): boolean =>
  Boolean(add_elseif_pins && out_pins?.some(({ type }) => type === 'flow'))

/** The number of an extra pin, from 0; -1 for any other. */
export const pinNumber = (id = ''): number => Number(/_extended_(\d+)/.exec(id)?.[1] ?? -1)

function numberedOutPins({ block, definition }: PinContext): number {
  const { extended_pins = 0, out_extended_pins = 0, out_pins } = block
  if (!definition.add_elseif_pins) return out_extended_pins
  if (!isFlowElseif(definition)) return 0
  const wired = out_pins.map(({ out_id }) => pinNumber(out_id) + 1)
  return Math.max(extended_pins, out_extended_pins, ...wired)
}

export const pinSuffix = ({ _meta }: ActionRecord, number: number): string =>
  `_extended_${(_meta.created ?? PADDED_SINCE) >= PADDED_SINCE ? String(number).padStart(4, '0') : number}`

function numberedPins(side: Side, { block, definition }: PinContext, count: number): PinDef[] {
  const { create_more_pins: type, add_elseif_pins, create_more_pins_take_over_incoming_state } = definition
  const takesOver = create_more_pins_take_over_incoming_state ? { take_over_incoming_state: true } : {}
  const templates = (definition[`${side}_pins`] ?? []).slice(
    add_elseif_pins && side === 'in' && !isFlowElseif(definition) ? -2 : -1,
  )
  return Array.from({ length: count }, (_, number) => {
    const suffix = pinSuffix(block, number)
    if (type) return [{ type, id: type + suffix, ...takesOver }]
    return templates.map((pin, index) => ({
      ...pin,
      id: pin.id + suffix + (add_elseif_pins && side === 'in' ? `_${pin.type}` : ''),
      ...(block.type === 'value_elseif' && index === 1 && { take_over_incoming_state: true }),
    }))
  }).flat()
}

function pinsPerField({ block, definition }: PinContext): PinDef[] {
  const rowStyle = { type: 'styling', state: 'Row style', id: 'styling_*' }
  return [
    ...(block.type === 'function_return_rowloop' ? [rowStyle] : []),
    ...block.bp_fields!.flatMap(({ field }) => [
      { type: 'seperator', id: '', state: field },
      ...definition.field_render_in_pins_per_field!.map((pin, index) => ({
        ...pin,
        id: `${pin.type}_${field}`,
        state: index === 0 ? field : '',
      })),
    ]),
  ]
}

const ARRAY_BY_FIELD = ['mutations_add_to_array_by_field', 'mutations_add_to_array_by_field_non_unique']

function withChosenType(side: Side, { block, definition }: PinContext, pins: PinDef[]): PinDef[] {
  const { bp_field_type: type, bp_field_type_subtype: subtype } = block
  const { field_selector_type: at, field_allow_multiple, field_selector_type_top } = definition
  if (!type || field_allow_multiple || (at !== side && at !== 'both')) return pins
  const takesOver = definition.field_selector_type_take_over_incoming_state && { take_over_incoming_state: true }
  const chosen: PinDef = ARRAY_BY_FIELD.includes(block.type)
    ? { type: subtype ?? '', id: subtype ?? '' }
    : { type, id: type, state: type, type_subtype: subtype, ...takesOver }
  const others = pins.filter(({ deprecated, id }) => !deprecated || id !== chosen.id)
  return field_selector_type_top ? [chosen, ...others] : [...others, chosen]
}

function fieldPins(side: Side, context: PinContext, isHeld: Held): PinDef[] {
  const { block, definition } = context
  if (!block.bp_fields || definition.field_selector_type !== side || !definition.field_allow_multiple) return []
  const { field_selector_type_pin_type: pinType } = definition
  const pinsOfFunction = definition.field_selector_type_pin_custom_function_required_pins
  const fields = block.bp_fields.filter(Boolean)
  if (!pinType) fields.sort((one, other) => (one.field < other.field ? -1 : one.field > other.field ? 1 : 0))
  if (definition.duplicate_bpfields) {
    const originals = [...fields]
    for (let copy = 0; copy < (block.extended_pins ?? 0); copy++)
      fields.push(...originals.map((ref) => ({ ...ref, field: `${ref.field}_${copy}`, state: ref.field })))
  }
  const required = definition.field_selector_type_pin_required !== false
  return fields.flatMap((ref) => {
    const base: PinDef = {
      type: pinType ?? ref.type,
      type_subtype: ref.type_subtype,
      id: ref.field,
      state: ref.state || ref.field,
      required,
      optional: !required,
      is_field: true,
      ...(pinsOfFunction && {
        custom_function_required_pins: pinsOfFunction.map((pin) =>
          pin.type === 'field-type' ? { ...pin, type: ref.type } : pin,
        ),
      }),
    }
    return FIELD_PINS[block.type]?.(ref, base, (id) => context.active || isHeld(id)) ?? [base]
  })
}

/** Pins for a block's chosen fields, for types whose field pins differ from the usual ones. */
const FIELD_PINS: Record<string, (ref: FieldRef, base: PinDef, isShown: Held) => PinDef[]> = {
  object_field_exists_multiple: ({ field }, { state }) => [{ type: 'condition', id: field, state, is_field: true }],

  state_form_fields: ({ field }, base, isShown) =>
    [
      base,
      ...['class', 'style', 'attributes'].map((part) => ({
        ...base,
        type: `ui${part}`,
        type_subtype: undefined,
        id: `${field}_${part}`,
        state: `${base.state}: ${part}`,
      })),
    ].filter((pin) => pin === base || isShown(pin.id)),

  anthropicconnection_build_schema: ({ field, type, type_subtype = '' }, { state = '' }) => {
    const optional = { required: false, optional: true, is_field: true as const }
    const holdsRecords = type === 'array' && ['object', 'array'].includes(type_subtype)
    return [
      { type: 'value', id: `${field}_description`, state: `${state}: description`, info: DESCRIPTION, ...optional },
      {
        type: 'array',
        type_subtype: 'value',
        ...optional,
        id: `${field}_options`,
        state: `${state}: options`,
        info: OPTIONS,
      },
      {
        type: 'anthropicschema',
        ...optional,
        id: `${field}_items`,
        state: `${state}: item template`,
        info: ITEMS,
      },
    ].slice(0, holdsRecords ? 3 : 2)
  },
}

const DESCRIPTION =
  'Tell Claude what to put in this field: a short description or instruction (e.g. "the customer\'s full name" or ' +
  '"a one-sentence summary"). The clearer it is, the better Claude fills the field. Wire in a value or type one. ' +
  'Optional but recommended.'
const OPTIONS =
  'Optional. Restrict this field to a fixed set of allowed values: wire an array like ["low", "medium", "high"] and ' +
  'Claude must pick one of them. Leave empty for a free value.'
const ITEMS =
  'This array holds objects/arrays. Wire a build output template here to describe each element (its fields). Leave ' +
  'empty for a generic element.'
