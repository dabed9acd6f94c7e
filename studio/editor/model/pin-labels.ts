import { beginOf } from '#libs/letters'
import { textOf } from '#libs/values'
import type { ActionRecord, ActionTypeDefinition, PinDef, PinEntry } from './records'

export interface Neighbour {
  readonly block: ActionRecord
  readonly definition: ActionTypeDefinition | undefined
}

/** Finds the block on the canvas that has this guid. */
export type Neighbours = (guid: string) => Neighbour | undefined

const LONGEST = 20

const isValueBlock = ({ block }: Neighbour) => block.type.startsWith('value_default')

function valueOf({ block: { value } }: Neighbour): string {
  const text = value === undefined || value === null ? '' : String(value)
  return text.length > LONGEST ? `${beginOf(text, LONGEST)}...` : text
}

interface Source extends Neighbour {
  readonly id: string
  readonly pin: PinDef
  readonly neighbours: Neighbours
}

const named = (pins: readonly PinDef[] | undefined, id: string) => pins?.find((pin) => String(pin.id) === id)
const nameOf = (pin: PinDef | undefined) => pin && (pin.state || pin.id)

/** Texts for a pin that is labelled by its source, by kinds of source. The first rule that gives a text counts. */
const WORDS: readonly ((source: Source) => unknown)[] = [
  ({ block, definition, neighbours }) =>
    definition?.base_group === 'condition' &&
    definition.text &&
    (definition.in_pins?.length ?? 0) > 1 &&
    !/_and|_or/.test(block.type) &&
    comparisonText(block, definition, neighbours),
  ({ block, definition }) =>
    definition?.choose_system_setting && block.system_setting_key && `setting ${block.system_setting_key as string}`,
  ({ block }) => block.type.endsWith('_default') && textOf(block.default_value),
  ({ block }) => block.type === 'storage' && block.storages?.[0],
  ({ block }) => block.in_pins.length > 0 && { condition_or: 'Or', condition_and: 'And' }[block.type],
  ({ block, definition, id }) =>
    definition?.custom_values && (named(block.pre_custom_out_pins, id) ?? block.pre_custom_out_pins?.[0])?.state,
  wordOfPin,
]

function wordOfPin(source: Source): string {
  const { block, definition, id, pin } = source
  const field = block.bp_fields?.find((ref) => ref.field === id)
  let word =
    nameOf(named(block.function?.function_return_pins, id)) ||
    named(block.custom_out_pins, id)?.state ||
    nameOf(named(block.pre_custom_out_pins, id)) ||
    (field && `field ${field.state || field.field}`) ||
    named(definition?.out_pins, id)?.state ||
    definition?.text ||
    block.type
  if (pin.type === 'value') word = isValueBlock(source) ? valueOf(source) : word.replace(/^field /, '')
  return word && block.storages?.[0] ? `(${block.storages[0]}) ${word}` : word
}

/** A comparison as text, as in "total > limit". Each side is named after the block to which it is wired. */
function comparisonText(condition: ActionRecord, definition: ActionTypeDefinition, neighbours: Neighbours): string {
  const [left, right] = (definition.in_pins ?? []).map((pin) => {
    const wire = condition.in_pins.find(({ in_id }) => in_id === String(pin.id))
    const source = wire?.action_guid && neighbours(wire.action_guid)
    return (source && sideName(source, String(wire.out_id))) || pin.state || 'value'
  })
  return `${left} ${definition.text} ${right}`
}

function sideName({ block, definition }: Neighbour, id: string): string | undefined {
  const field = block.bp_fields?.find((ref) => ref.field === id)
  return (
    nameOf(named(block.function?.function_return_pins, id)) ||
    named(block.custom_out_pins, id)?.state ||
    nameOf(named(block.pre_custom_out_pins, id)) ||
    field?.state ||
    field?.field ||
    named(definition?.out_pins, id)?.state ||
    definition?.text ||
    definition?.type
  )
}

/** The text of an in-pin about the source of its wire; empty if there is nothing to say. */
export function incomingText(pin: PinDef, entry: PinEntry, neighbours: Neighbours): string {
  const source = entry.action_guid ? neighbours(entry.action_guid) : undefined
  if (source && isValueBlock(source)) return valueOf(source)
  const stored = typeof entry.out_state === 'string' ? entry.out_state : ''
  if (!source || !pin.take_over_incoming_state) return stored
  const asked = { ...source, id: String(entry.out_id), pin, neighbours }
  for (const word of WORDS) {
    const text = word(asked)
    if (text) return String(text)
  }
  return stored
}

/** The fields of a block from which the pins that are wired to it get their labels. */
const READ: readonly (keyof ActionRecord)[] = [
  ...(['type', 'value', 'default_value', 'storages', 'system_setting_key', 'function'] as const),
  ...(['custom_out_pins', 'pre_custom_out_pins', 'bp_fields', 'in_pins'] as const),
]

/** The blocks whose labels depend on this one: the next ones, and those after them, which may compare its values. */
export function labelledBy(
  { before, after }: { before: ActionRecord | undefined; after: ActionRecord | undefined },
  records: ReadonlyMap<string, ActionRecord>,
): string[] {
  if (before && after && READ.every((field) => before[field] === after[field])) return []
  const targets = (block?: ActionRecord) => block?.out_pins.flatMap(({ action_guid }) => action_guid || []) ?? []
  const next = targets(after ?? before)
  return [...next, ...next.flatMap((guid) => targets(records.get(guid)))]
}
