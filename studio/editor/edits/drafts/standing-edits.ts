import { isObject, textOf } from '#libs/values'
import { settingsOf } from '../../model/component-blocks'
import { byName } from '../../model/readers'
import type { ActionRecord } from '../../model/records'
import { isPinLiteral } from '../../model/wires'
import { diffWork, isSameValue } from '../journal/fields'
import type { Base, Shown } from './glossary'
import { nameOf } from './join-edits'

/** An edit, whoever has made it. */
export interface SomeEdit {
  /** None where only the whole draft is known: then all that isn't saved counts as theirs. */
  readonly before?: Base
  readonly after: ActionRecord
}

/**
 * Whether something of an edit still stands in the block and isn't saved yet: it may have been undone or replaced since.
 * What may have been built on the edit counts too, such as a text in which one has written and another corrects a word.
 */
export function isStanding({ before, after }: SomeEdit, shown: Shown, saved: ActionRecord | undefined): boolean {
  const [now, stored] = [settingsOf(shown), saved && settingsOf(saved)]
  const changes = diffWork(before ?? saved ?? {}, after)
  const left = new Set(
    changes.flatMap(({ key, previousValue, newValue }) =>
      stands(key, [previousValue, newValue, now[key], stored?.[key]]) ? key : [],
    ),
  )
  const isChosenAnew = (key: string) =>
    changes.some((change) => change.key === CHOSEN_WITH[key] && !left.has(change.key))
  return [...left].some((key) => !isChosenAnew(key))
}

/** Fields that come with what is chosen in another one: two functions may have the same pins. */
const CHOSEN_WITH: Readonly<Record<string, string>> = {
  custom_pins: 'function',
  bp_field_type: 'bp_field',
  bp_field_type_subtype: 'bp_field',
}
const COUNTS = /extended_pins$|^duplicate_count$/

type Copies = readonly [before: unknown, after: unknown, now: unknown, saved: unknown]
type Fields = Readonly<Record<string, unknown>>

function stands(field: string, copies: Copies): boolean {
  const [before, after, now, saved] = copies
  if (isSameValue(before, after) || isSameValue(now, saved)) return false
  if (isSameValue(after, now)) return true
  // Of a place, nobody takes over one half.
  if (field === 'position') return false
  // Both may have added pins, or taken some away.
  if (COUNTS.test(field)) return Number(after ?? 0) > Number(before ?? 0) === Number(now ?? 0) > Number(saved ?? 0)
  const [was, theirs, is, stored] = copies.map((value) => fieldsOf(field, value))
  if (!was || !theirs || !is || !stored) return hasPartOf(copies)
  const changed = Object.keys({ ...was, ...theirs }).filter((key) => !isSameValue(was[key], theirs[key]))
  // Only the order is another one.
  if (!changed.length) return true
  return changed.some((key) => stands(key, [was[key], theirs[key], is[key], stored[key]]))
}

/** The values in an object or list, under names that stay whatever is changed in them. Null where it has none. */
function fieldsOf(field: string, value: unknown): Fields | null {
  if (value === undefined) return {}
  if (isObject(value)) return isObject(value._meta) ? null : value
  if (!Array.isArray(value) || !value.every(isObject)) return null
  const nameIn = (entry: Fields) => textOf(NAMES[field] ? NAMES[field](entry) : nameOf(entry))
  if (!value.every(nameIn)) return null
  const entries = [...byName(value, nameIn)].map(([name, entry]) => [name, valueOf(field, entry)])
  return Object.fromEntries(entries) as Fields
}

/** An in-pin has room for one wire or value, an out-pin only where it leads a flow on. */
const NAMES: Readonly<Record<string, (entry: Fields) => unknown>> = {
  in_pins: ({ in_id }) => in_id,
  out_pins: ({ type, out_id, action_guid, in_id }) => (type === 'flow' ? out_id : `${out_id} ${action_guid} ${in_id}`),
  l10n: ({ language }) => language,
}

function valueOf(field: string, entry: Fields): unknown {
  if (field === 'in_pins' || field === 'out_pins') return isPinLiteral(entry) ? entry.value : wireEnds(entry)
  if (field !== 'attributes' && field !== 'styling') return entry
  // Whoever gives an attribute another value has set it, also where somebody else was the first.
  const { element: _element, key: _key, attribute: _attribute, type: _type, ...values } = entry
  return values
}

const wireEnds = ({ action_guid, out_id, in_id }: Fields): string => JSON.stringify([action_guid, out_id, in_id])

/** The words of a text, the entries of a list without names, or the one record that is chosen. */
function partsOf(value: unknown): string[] {
  if (typeof value === 'object' && value !== null) return [value].flat().map(partName)
  return textOf(value).split(/\s+/).filter(Boolean)
}

function partName(entry: unknown): string {
  if (!isObject(entry)) return textOf(entry)
  const { _meta, field } = entry
  return textOf((isObject(_meta) && _meta.guid) || field) || JSON.stringify(entry)
}

/** Whether the value has a part that they added, or still lacks one that they took out of what is there. */
function hasPartOf(copies: Copies): boolean {
  const [was, theirs, is, stored] = copies.map(partsOf) as [string[], string[], string[], string[]]
  const added = theirs.filter((part) => !was.includes(part))
  if (added.length) return added.some((part) => is.includes(part) && !stored.includes(part))
  const isKept = theirs.some((part) => is.includes(part))
  return isKept && was.some((part) => !theirs.includes(part) && !is.includes(part))
}
