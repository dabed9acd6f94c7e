import { textOf } from '#libs/values'
import { holding, storedValue } from '../../ground/component-blocks/markup'
import type { ActionRecord, ActionTypeDefinition, ComponentAttribute } from '../../model/records'
import type { Fields } from '../block-change'

const LISTS = ['attributes', 'styling'] as const
export type EntryList = (typeof LISTS)[number]

export interface EntryState {
  /** Undefined if nothing was ever set. */
  readonly value: unknown
  readonly isExposed: boolean
}

export interface EntryRow {
  readonly name: string
  readonly list: EntryList
  /** The field as the component's definition has it, or one made for an entry that somebody added. */
  readonly field: ComponentAttribute
  /** Whether somebody added the entry, so that it can be removed again. */
  readonly isOwn: boolean
}

type Place = Pick<ComponentAttribute, 'element' | 'key'>

export const isAt =
  ({ element, key }: Place) =>
  (entry: Place): boolean =>
    entry.key === key && entry.element === element

/** The state of an entry in a block. If the list has several for one field, the last one is what the page shows. */
export function stateOf(block: ActionRecord, list: EntryList, field: Place): EntryState {
  const entry = block[list]?.findLast(isAt(field))
  return { value: entry && storedValue(entry), isExposed: entry?.exposed === true }
}

function entryFor({ element, key, attribute, custom }: ComponentAttribute, { value, isExposed }: EntryState) {
  if (value === undefined && !isExposed && !custom) return null
  return {
    element,
    key,
    ...(attribute && { attribute }),
    ...(custom && { custom }),
    ...(isExposed && { exposed: true }),
    ...holding(value ?? ''),
  }
}

const filled = (list: EntryList, entries: readonly ComponentAttribute[]): Fields => ({
  [list]: entries.length ? entries : undefined,
})

export const withoutEntry = (block: ActionRecord, list: EntryList, field: Place): Fields =>
  filled(
    list,
    (block[list] ?? []).filter((entry) => !isAt(field)(entry)),
  )

/** The block's list with one entry changed. An entry that is as wanted already stays as it was written. */
export function withEntry(
  block: ActionRecord,
  list: EntryList,
  field: ComponentAttribute,
  change: Partial<EntryState>,
): Fields {
  const before = stateOf(block, list, field)
  const after = { ...before, ...change }
  if (after.value === before.value && after.isExposed === before.isExposed) return {}
  const entry = entryFor(field, after)
  if (!entry) return withoutEntry(block, list, field)
  const entries = block[list] ?? []
  const at = entries.findLastIndex(isAt(field))
  return { [list]: at < 0 ? [...entries, entry] : entries.with(at, entry) }
}

/** The name of an added entry, with the name of its element as operators know it. */
function labelOf({ element = '', key }: Place, { content_pins = [] }: ActionRecord): string {
  const isPlain = content_pins.length <= 1 && (!element || element === 'main')
  return (isPlain ? `${key}` : `${element || 'main'} element: ${key}`).replace(/_duplicate_0*/g, ' ')
}

/** All entries that a component can have, followed by those that somebody added. */
export function rowsOf(block: ActionRecord, definition: ActionTypeDefinition): EntryRow[] {
  const rows = new Map<string, EntryRow>()
  const add = (list: EntryList, field: ComponentAttribute, isOwn: boolean) => {
    const name = JSON.stringify([list, field.key, field.element])
    if (field.key && !rows.has(name)) rows.set(name, { name, list, field, isOwn })
  }
  for (const list of LISTS)
    for (const field of definition[list] ?? []) if (list === 'attributes' || !field.custom) add(list, field, false)
  for (const list of LISTS)
    for (const { element, key } of block[list] ?? []) {
      const words = {
        name: labelOf({ element, key }, block),
        info: `Custom ${list === 'styling' ? list : 'attribute'}`,
      }
      add(list, { element, key, custom: true, type: 'text', ...words }, true)
    }
  return [...rows.values()]
}

export interface Option {
  readonly name: string
  readonly value: string
}

/** The choice that was typed, or begun: completed as the list of choices completes it. */
export function optionFor(options: readonly Option[], text: string): Option | undefined {
  const typed = text.toLowerCase()
  return (
    options.find(({ name, value }) => name === text || value === text) ??
    options.find(({ name }) => typed.trim() && name.toLowerCase().startsWith(typed))
  )
}

/** The word in a style's value that may be a colour. Used as a colour, any other word has no effect. */
export function colorWord(value: unknown): string {
  const text = textOf(value)
  return text.endsWith(')') ? text : text.slice(text.lastIndexOf(' ') + 1)
}
