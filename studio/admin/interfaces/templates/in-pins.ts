import type { NewerValue } from '#components/form/ask-to-replace'
import { recordsIn, type Row } from '#components/format/row'
import { SelectorUtils } from '#components/inputs/selector-utils'
import { textOf } from '#libs/values'

/** The default of a pin, for a page whose block leaves the pin open. Each kind has fields of its own. */
export interface TemplateInPin {
  readonly id: string
  type: 'value' | 'number' | 'function'
  default_value?: string
  /** The empty text while its input is empty. */
  default_number?: number | ''
  default_function_guid?: string
  default_function_name?: string
  default_function_bp_guid?: string
}

/** The defaults by the id of their pin; null for a pin that has none. */
type Defaults = Readonly<Record<string, TemplateInPin | null>>

export const PIN_KINDS = { value: 'Value', number: 'Number', function: 'Function' } as const

/** The names that the cluster fills in itself. */
const OWN_NAMES = new Set(['language', 'content', 'nonce'])

/** Matches "{{inpins.title}}" and its like. The end of a part, "{{/inpins.title}}", counts too. */
const MARKS = /\{{2,3}\s*\/?inpins\.([^}]+)\}{2,3}/gi

const storedPins = ({ in_pins }: Row) => recordsIn(in_pins) as unknown as TemplateInPin[]

/** The pins with a default, and then those that the markup names besides. */
export function pinsOf(template: Row): TemplateInPin[] {
  const pins = new Map(storedPins(template).map((pin) => [pin.id, { ...pin }]))
  for (const [, name = ''] of textOf(template.html).matchAll(MARKS)) {
    const id = name.trim()
    if (id && !OWN_NAMES.has(id) && !pins.has(id)) pins.set(id, { id, type: 'value' })
  }
  return [...pins.values()]
}

/** The pin as it is stored, with the default of its own kind only; null when it has none. */
export function storedPin({ id, type, ...pin }: TemplateInPin): TemplateInPin | null {
  const { default_value, default_number, default_function_guid, default_function_name, default_function_bp_guid } = pin
  if (type === 'value') return default_value === undefined ? null : { id, type, default_value }
  if (type === 'number') return typeof default_number === 'number' ? { id, type, default_number } : null
  if (!default_function_guid) return null
  return { id, type, default_function_guid, default_function_name, default_function_bp_guid }
}

/** The pins of the template as it is stored, with what was changed here laid over them. */
export function pinsToStore(template: Row, changed: Defaults): TemplateInPin[] {
  const pins = new Map(storedPins(template).map((pin): [string, TemplateInPin | null] => [pin.id, pin]))
  for (const [id, pin] of Object.entries(changed)) pins.set(id, pin)
  return [...pins.values()].flatMap((pin) => (pin && storedPin(pin)) ?? [])
}

const PINS = ['custom_out_pins', 'function_return_pins', 'event_pins']
const FIELDS = [
  'name',
  'event',
  'unsaved.event',
  'blueprint_guid',
  'blueprint_title',
  ...PINS.flatMap((name) => [name, `unsaved.${name}`]),
  'pre_custom_out_pins',
]

export const defaultsOf = (template: Row): Defaults =>
  Object.fromEntries(storedPins(template).map((pin) => [pin.id, storedPin(pin)]))

/** The changed pins to which somebody else has given yet another default than they had `before`. */
export function newerDefaults(stored: Defaults, before: Defaults, changed: Defaults): NewerValue[] {
  const differs = (id: string, other: Defaults) =>
    JSON.stringify(stored[id] ?? null) !== JSON.stringify(other[id] ?? null)
  return Object.keys(changed)
    .filter((id) => differs(id, before) && differs(id, changed))
    .map((id) => {
      const { default_function_name, default_number, default_value } = stored[id] ?? {}
      return { label: id, value: textOf(default_function_name ?? default_number ?? default_value) }
    })
}

/** The search for public functions, which every blueprint may call. */
export function functionSearch(text: string): object {
  const { limit, bool } = SelectorUtils.returnSearchQuery({ value: text, fields: FIELDS, limit: 50 })
  const types = { terms: { 'type.keyword': ['trigger_function', 'trigger_custom_function'] } }
  return { limit, bool: { ...bool, must: [types, { term: { is_public: { value: true } } }] } }
}
