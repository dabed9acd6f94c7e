import { formatJsonValue, formatValue, parseJson, pinName } from '#components/changes/stored-values'
import { recordsIn, type Row } from '#components/format/row'
import { isObject, textOf } from '#libs/values'
import {
  Braces,
  Database,
  File,
  Lock,
  MapPin,
  Pencil,
  Plus,
  Save,
  Table,
  ToggleLeft,
  ToggleRight,
  Trash2,
} from '@lucide/vue'
import type { Component } from 'vue'

/** The kinds of records whose changes the page can show. */
export type HistoryType = 'action' | 'blueprint'

/** One change, with the save that made it. */
export interface HistoryRow extends Row {
  readonly modification: Row
}

const SAVED = 'blueprint_saved'

/** The changes that one save made to the block, or to the blueprint. */
export function findChange(record: Row, guid: string, type: HistoryType): HistoryRow[] {
  const changes = recordsIn(record.noticeable_changes)
  if (!changes.length) return []
  const shown = type === 'blueprint' ? [{ type: SAVED }, ...changes] : changes.filter((one) => one.action_guid === guid)
  return shown.map((modification) => ({ ...record, modification }))
}

/** One piece of a description; `kind` is the block type whose colour it has. */
export interface Piece {
  readonly text: string
  readonly is?: 'gone' | 'new' | 'kind'
  readonly kind?: string
}

type Tell = (entry: unknown) => string | undefined

const fieldName: Tell = (entry) => (isObject(entry) ? textOf(entry.field) : '')
const entryText: Tell = (entry) => formatValue(entry) ?? JSON.stringify(entry)

/** The names of a list's entries, by their ids. A value that is no list is one entry. */
function entriesOf(value: unknown, idOf: Tell, nameOf: Tell): Map<string, string> {
  const list = parseJson(value)
  const entries = Array.isArray(list)
    ? list.map((entry) => [idOf(entry), nameOf(entry)])
    : [[textOf(value), formatValue(list)]]
  return new Map(entries.filter((entry): entry is [string, string] => entry.every(Boolean)))
}

/** The entries that the list lost, then those that it got. */
function difference({ previous_value, current_value }: Row, idOf: Tell, nameOf = idOf): Piece[] {
  const [before, after] = [previous_value, current_value].map((value) => entriesOf(value, idOf, nameOf))
  const missingIn = (other: typeof before, list: typeof before) => [...list!].filter(([id]) => !other!.has(id))
  return [
    ...missingIn(after, before).map(([, text]): Piece => ({ text, is: 'gone', kind: 'execute_function' })),
    ...missingIn(before, after).map(([, text]): Piece => ({ text, is: 'new', kind: 'value' })),
  ]
}

interface Kind {
  icon: Component
  title?(change: Row): string
  describe?(change: Row): Piece[]
}

const isOff = ({ current_value }: Row) => textOf(current_value).includes('false')
const pins: Kind = { icon: MapPin, describe: (change) => difference(change, pinName) }
/** Compares entries without names as a whole. That includes their secrets, which are never shown. */
const listed = (change: Row) => difference(change, JSON.stringify, entryText)

const KINDS: Readonly<Record<string, Kind>> = {
  changed_out_pins: pins,
  changed_in_pins: pins,
  changed_fields: { icon: Table, describe: (change) => difference(change, fieldName) },
  changed_array: { icon: Braces, describe: listed },
  changed_storages: { icon: Database, describe: listed },
  removed_action: {
    icon: Trash2,
    title: ({ action_type }) => textOf(action_type),
    describe: ({ action_type }) => [{ text: 'removed_action', is: 'kind', kind: textOf(action_type).split('_', 1)[0] }],
  },
  active_state: {
    icon: ToggleRight,
    title: (change) => (isOff(change) ? 'deactivated' : 'activated'),
    describe: ({ action_type }) => [{ text: textOf(action_type) }],
  },
  [SAVED]: { icon: Save },
  changed_scopes: { icon: Lock },
  changed_field_type: { icon: Table },
  changed_value: { icon: Pencil },
}

/** Icons for kinds that clusters may add, by a word in the kind's name. The last word that fits decides. */
const WORDS: readonly [word: string, icon: Component][] = [
  ['removed', Trash2],
  ['changed', Pencil],
  ['page', File],
  ['add', Plus],
]

const kindOf = ({ type }: Row): Kind | undefined => {
  const name = textOf(type)
  return Object.hasOwn(KINDS, name) ? KINDS[name] : undefined
}

export function getIcon({ modification: change }: HistoryRow): Component | undefined {
  if (change.type === 'active_state' && isOff(change)) return ToggleLeft
  return kindOf(change)?.icon ?? WORDS.findLast(([word]) => textOf(change.type).includes(word))?.[1]
}

export const getHistoryTitle = ({ modification: change }: HistoryRow): string =>
  kindOf(change)?.title?.(change) ?? textOf(change.type)

export function describe({ modification: change, message }: HistoryRow): Piece[] {
  const own = kindOf(change)?.describe
  if (own) return own(change)
  // An emptied value shows as `""` or `[]`. The message of whoever saved would read like a new value there.
  const value = formatJsonValue(change.current_value) ?? textOf(change.current_value)
  return [{ text: value || textOf(message) || '-'.repeat(27) }]
}
