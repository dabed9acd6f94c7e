// Findings that don't stop a write. The studio marks the blocks, so that their author looks again.

import { pinsOf } from '../seed/blueprints/pins'
import type { BlockFields, BlockType, Pin, PinEntry } from './records'
import { guidOf, type GraphIssue, type ShapeError, type Types, type WrittenBlock } from './validation'

/** Settings of earlier versions, with today's name where there is one. */
const OLD_SETTINGS: Record<string, string | undefined> = { display_label: 'label', canvas_color: undefined }
const OLD_IN_WIRES: Record<string, string | undefined> = { wire_color: undefined }

const isPlace = (value: unknown) => Array.isArray(value) && value.length >= 2 && value.every(Number.isFinite)
const KINDS: Record<string, (value: unknown) => boolean> = {
  position: isPlace,
  active: (value) => typeof value === 'boolean',
  width: Number.isFinite,
  height: Number.isFinite,
  storages: Array.isArray,
  bp_fields: Array.isArray,
  extended_pins: Number.isInteger,
}

/** The choices that blocks need. Where there is a `pin`, a wire into a pin of that type may bring the choice. */
const SELECTORS: readonly { isAsked(type: BlockType): boolean; setting: string; pin?: string }[] = [
  { isAsked: (type) => type.require_storage_selector === true, setting: 'storages', pin: 'storage' },
  { isAsked: (type) => type.require_redis_key_selector === true, setting: 'redis_key' },
  { isAsked: (type) => type.choose_system_setting === true, setting: 'system_setting_key' },
  { isAsked: ({ type }) => /^function(?:_custom)?_execute$/.test(type), setting: 'function' },
]

const STORAGE_EVENTS = ['document_created', 'document_updated', 'document_removed', 'document_saved']

export function shapeFindings(block: BlockFields, types: Types): ShapeError[] {
  const type = types(block.type ?? '')
  return [
    ...(type?.deprecated && !type.alias_of ? [{ path: 'type', code: 'deprecated_type' }] : []),
    ...oldSettings(block, OLD_SETTINGS),
    ...SIDES.flatMap(([side]) =>
      (block[side] ?? []).flatMap((entry, i) => [
        ...(isIncomplete(entry) ? [{ path: `${side}[${i}]`, code: 'invalid_pin' }] : []),
        ...oldSettings(entry, OLD_IN_WIRES, `${side}[${i}].`),
      ]),
    ),
    ...Object.entries(KINDS)
      .filter(([key, fits]) => !fits(block[key]) && block[key] !== undefined && block[key] !== null)
      .map(([path]) => ({ path, code: 'invalid_field_type' })),
    ...(type && !hasPinsOfItsOwn(type, block) ? unknownPins(type, block) : []),
    ...(type ? missingSelectors(type, block) : []),
    ...templateFindings(block),
    ...(block.type === 'storage_event' && block.event && !STORAGE_EVENTS.includes(String(block.event))
      ? [{ path: 'event', code: 'unknown_storage_event', allowed: STORAGE_EVENTS }]
      : []),
  ]
}

const SIDES = [
  ['in_pins', 'in_id', 'in'],
  ['out_pins', 'out_id', 'out'],
] as const

/** Whether an entry holds neither a wire nor a constant, and no wire is being dragged from it. */
const isIncomplete = (entry: PinEntry | null): boolean =>
  !entry || !(entry.action_guid || entry.dragging || 'value' in entry || 'default_value' in entry)

const oldSettings = (record: object, old: typeof OLD_SETTINGS, path = ''): ShapeError[] =>
  Object.keys(record ?? {})
    .filter((key) => Object.hasOwn(old, key))
    .map((key) => ({ path: path + key, code: 'unknown_field', did_you_mean: old[key] }))

/** Whether the block's pins follow from choices of its author. Only the canvas knows all of those. */
const hasPinsOfItsOwn = (type: BlockType, block: BlockFields): boolean =>
  Object.keys(type).some((key) => /^(?:add_|choose_|create_more|field_|custom_|requires?_|contents|html)/.test(key)) ||
  Object.keys(block).some((key) => /(?:custom|extended).*_pins$|^(?:function|options)$/.test(key))

function unknownPins(type: BlockType, block: BlockFields): ShapeError[] {
  return SIDES.flatMap(([side, key, at]) => {
    const pins = pinsOf(type, block, at)
    const allowed = pins.map(({ id }) => id)
    return (block[side] ?? []).flatMap((entry, i) => {
      const id = entry?.[key]
      if (!id || entry.dragging || allowed.includes(id)) return []
      const meant = pins.find(({ state }) => state?.toLowerCase() === id.toLowerCase())?.id
      const hint = meant && { did_you_mean: meant, message: `"${id}" is the display state of the pin ${meant}` }
      return [{ path: `${side}[${i}].${key}`, code: 'unknown_pin', allowed, ...hint }]
    })
  })
}

const isEmpty = (value: unknown) => !value || (Array.isArray(value) && value.length === 0)

const missingSelectors = (type: BlockType, block: BlockFields): ShapeError[] =>
  SELECTORS.filter(({ isAsked }) => isAsked(type))
    .filter(({ setting }) => isEmpty(block[setting]))
    .filter(({ pin }) => !pin || !block.in_pins?.some((entry) => entry.type === pin))
    .map(({ setting }) => ({ path: setting, code: 'missing_selector' }))

/** A cache key is a text with parts that come in through pins: "stock:{sku:value}". */
function templateFindings({ redis_key, custom_pins }: BlockFields): ShapeError[] {
  const pins = new Set((Array.isArray(custom_pins) ? (custom_pins as Pin[]) : []).map((pin) => pin?.id))
  return [...String(redis_key ?? '').matchAll(/\{([^{}:]+)(:[^{}]+)?\}/g)].flatMap(([, id, type]) => {
    const code = !type ? 'dynamic_template_no_type' : pins.has(`redis-pin-${id}`) ? null : 'dynamic_template_unbound'
    return code ? [{ path: 'redis_key', code }] : []
  })
}

/** Findings about wires that work otherwise than they look. */
export function wiringFindings(
  copies: readonly WrittenBlock[],
  find: (guid: string) => BlockFields | undefined,
): GraphIssue[] {
  return copies.flatMap((copy, index) => {
    const wires = (copy.in_pins ?? []).filter((entry) => entry?.action_guid)
    const sourceOf = (wire?: PinEntry) => find(wire?.action_guid ?? '')?.type
    const issue = (reason: string, wire: PinEntry, target = wire.action_guid!): GraphIssue => ({
      guid: guidOf(copy),
      index,
      reason,
      pin: String(wire.in_id ?? ''),
      target,
      wire,
    })
    const seed = copy.type === 'value_guid' ? wires.find(({ in_id }) => in_id === 'seed') : undefined
    const setting = copy.type === 'condition_equals' && wires.find((wire) => sourceOf(wire) === 'value_system_setting')
    const other = setting && copy.in_pins?.find((entry) => entry !== setting)
    // Another condition, joined to this one by "and", may check for the empty setting.
    const isGuarded = copy.out_pins?.some(({ action_guid = '' }) => find(action_guid)?.type === 'condition_and')
    return [
      ...wires
        .filter(({ in_id }) => /\s/.test(in_id ?? ''))
        .map((wire) => issue('whitespace_in_pin_id', wire, wire.in_id)),
      ...(seed && sourceOf(seed) === 'value_guid' ? [issue('value_guid_output_into_guid_seed', seed)] : []),
      ...(setting && !isGuarded && !(other && !other.action_guid && other.value)
        ? [issue('setting_equal_without_empty_guard', setting)]
        : []),
    ]
  })
}

/** Fields in which every block of the cluster holds a text; others are kept as they come. */
const TEXTS = ['event', 'label', 'name']

/** The reason why the cluster can't store this block among the others; null when it can. */
export function mappingConflict(block: BlockFields): string | null {
  const field = TEXTS.find((key) => typeof block[key] === 'object' && block[key] !== null)
  if (!field) return null
  const got = Array.isArray(block[field]) ? 'a list' : 'an object'
  const where = `in storage "blueprintactions", but the document has ${got} at unsaved.${field}.`
  return `message=FIELD_MAPPING_CONFLICT: ${field} is mapped as text ${where}`
}
