import { formatJsonValue, parseJson, pinName } from '#components/changes/stored-values'
import { listOf, type Row } from '#components/format/row'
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

/** What the page can tell the changes of. */
export type HistoryType = 'action' | 'blueprint'

/** One change, with the save that made it. */
export interface HistoryRow extends Row {
  readonly modification: Row
}

const SAVED = 'blueprint_saved'

/** The changes that one save made to the block, or to the blueprint. */
export function findChange(record: Row, guid: string, type: HistoryType): HistoryRow[] {
  const changes = listOf(record.noticeable_changes).filter(isObject)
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

type NameOf = (entry: unknown) => string

const fieldName: NameOf = (entry) => (isObject(entry) ? textOf(entry.field) : '')
const entryText: NameOf = (entry) => (typeof entry === 'object' ? JSON.stringify(entry) : textOf(entry))

/** What the list lost, then what it got. */
function difference({ previous_value, current_value }: Row, nameOf: NameOf): Piece[] {
  const [before, after] = [previous_value, current_value].map((list) => listOf(parseJson(list)).map(nameOf))
  const missingIn = (other: readonly string[], list: readonly string[]) =>
    [...new Set(list)].filter((name) => name && !other.includes(name))
  return [
    ...missingIn(after!, before!).map((text): Piece => ({ text, is: 'gone', kind: 'execute_function' })),
    ...missingIn(before!, after!).map((text): Piece => ({ text, is: 'new', kind: 'value' })),
  ]
}

interface Kind {
  icon: Component
  title?(change: Row): string
  describe?(change: Row): Piece[]
}

const isOff = ({ current_value }: Row) => textOf(current_value).includes('false')
const pins: Kind = { icon: MapPin, describe: (change) => difference(change, pinName) }

const KINDS: Readonly<Record<string, Kind>> = {
  changed_out_pins: pins,
  changed_in_pins: pins,
  changed_fields: { icon: Table, describe: (change) => difference(change, fieldName) },
  changed_array: { icon: Braces, describe: (change) => difference(change, entryText) },
  changed_storages: { icon: Database, describe: (change) => difference(change, entryText) },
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

/** For kinds that clusters may add; the last word that fits decides. */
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
  return [{ text: formatJsonValue(change.current_value) ?? (textOf(message) || '-'.repeat(27)) }]
}
