import { formatJsonValue, formatValue, parseJson } from '#components/changes/stored-values'
import { guidOf, recordsIn } from '#components/format/row'
import { isObject, textOf } from '#libs/values'
import type { FieldChange } from '../../edits/journal/fields'
import { isSecret, MASK } from '#libs/secrets'
import { formatChangeType, formatFieldName, userOf } from './history-texts'

type Row = Readonly<Record<string, unknown>>

/** One line of a change. `guid` belongs to a block that the text names. */
export interface Line {
  readonly text: string
  readonly guid?: string
}

export interface SummaryItem {
  readonly label: string
  readonly removed: readonly Line[]
  readonly added: readonly Line[]
  readonly note?: string
}

export interface DiffItem {
  readonly label: string
  readonly previous?: string
  readonly current?: string
}

/** The changes of the block in one save. */
export interface HistoryEntry {
  readonly key: string
  /** Unix time in milliseconds. */
  readonly time: number
  readonly user: string
  /** Names of colleagues whose unsaved changes were saved along. */
  readonly others: string
  readonly type: string
  readonly summary: readonly SummaryItem[]
  readonly diff: readonly DiffItem[]
}

const INTERNAL =
  /^(?:(?:placeholder|min|max)_(?:height|width)|searchresults|modified_(?:user|time|at|date)|is_(?:created|removed)|__v_.*)?$/
const WHO = /^modified_(?:user|time)$/
const MOVED: SummaryItem = { label: 'Position', removed: [], added: [], note: 'Moved block' }

const isPlace = (value: unknown) =>
  Array.isArray(value) && value.length === 2 && value.every((part) => typeof part === 'number')
const line = (text: string | undefined): Line[] => (text === undefined ? [] : [{ text }])

function identityOf(key: string, item: unknown): string {
  if (!isObject(item)) return JSON.stringify(item)
  if (key.includes('pin')) return [item.action_guid, item.in_id, item.out_id, item.type].join('|')
  return textOf(item.guid) || guidOf(item) || textOf(item.field) || JSON.stringify(item)
}

function describeItem(key: string, item: unknown): Line {
  if (!isObject(item)) return { text: textOf(item) }
  if (key.includes('pin')) {
    const text = textOf(item.in_id) || textOf(item.out_id) || textOf(item.type) || 'pin'
    return item.action_guid ? { text: `${text} → `, guid: textOf(item.action_guid) } : { text }
  }
  const name = textOf(item.field) || textOf(item.name) || guidOf(item).slice(0, 9) || 'field'
  return { text: item.type ? `${name} — ${textOf(item.type)}` : name }
}

/** The entries that were removed from a list, and those that were added. A changed entry is in both. */
export function summarizeArrayDiff(key: string, before: unknown, after: unknown) {
  const byIdentity = (list: unknown) =>
    new Map((Array.isArray(list) ? list : []).map((item: unknown) => [identityOf(key, item), item]))
  const [old, now] = [byIdentity(before), byIdentity(after)]
  const isSame = (id: string, item: unknown) => JSON.stringify(old.get(id)) === JSON.stringify(item)
  const added = [...now].filter(([id, item]) => !old.has(id) || !isSame(id, item))
  const changed = added.filter(([id]) => old.has(id)).map(([id]) => old.get(id))
  const lost = [...old].filter(([id]) => !now.has(id)).map(([, item]) => item)
  return {
    removed: [...changed, ...lost].map((item) => describeItem(key, item)),
    added: added.map(([, item]) => describeItem(key, item)),
  }
}

/** A short text for a value. References to functions, pages and the like are shown by name; the diff has all. */
const shortValue = (value: unknown): string | undefined =>
  (isObject(value) && (textOf(value.event) || textOf(value.name))) || formatValue(value)

function summaryOf({ key, previousValue: before, newValue: after }: FieldChange): SummaryItem[] {
  if (INTERNAL.test(key ?? '')) return []
  if (key === 'position' || isPlace(before) || isPlace(after)) return [MOVED]
  const lines =
    Array.isArray(before) || Array.isArray(after)
      ? summarizeArrayDiff(key, before, after)
      : { removed: line(shortValue(before)), added: line(shortValue(after)) }
  return lines.removed.length || lines.added.length ? [{ label: formatFieldName(key), ...lines }] : []
}

function withoutSecrets(change: FieldChange): FieldChange {
  if (!isSecret(change.key ?? '')) return change
  const mask = (value: unknown) => (value ? MASK : undefined)
  return { ...change, previousValue: mask(change.previousValue), newValue: mask(change.newValue) }
}

function journalEntry({ type, changes, others }: Row) {
  const told = recordsIn(changes).map((change) => withoutSecrets(change as unknown as FieldChange))
  return {
    type: textOf(type),
    others: Array.isArray(others) ? others.map(textOf) : [],
    summary: told.flatMap(summaryOf),
    diff: told
      .filter(({ key }) => !WHO.test(key))
      .map(({ key, previousValue, newValue }) => ({
        label: formatFieldName(key ?? ''),
        previous: formatValue(previousValue),
        current: formatValue(newValue),
      })),
  }
}

function noticeableEntry({ type: name, previous_value, current_value }: Row) {
  const type = textOf(name)
  const label = formatChangeType(type)
  const [previous, current] = [formatJsonValue(previous_value), formatJsonValue(current_value)]
  const isMove = type.includes('position') || [previous_value, current_value].some((value) => isPlace(parseJson(value)))
  const item = isMove ? MOVED : { label, removed: line(previous), added: line(current) }
  return { type, summary: INTERNAL.test(type) ? [] : [item], diff: [{ label, previous, current }] }
}

/** The changes of one block in a save. Other blocks of a large save aren't read. */
export function entriesOf(record: Row, guid: string): HistoryEntry[] {
  const meta = isObject(record._meta) ? record._meta : {}
  const user = userOf(record.created_by, meta.created_by)
  const saved = (Number(meta.created) || 0) * 1000
  const told = recordsIn(record.noticeable_changes)
    .filter(({ action_guid }) => action_guid === guid)
    .map((change) => ({ time: saved, ...noticeableEntry(change) }))
  const revisions = recordsIn(record.revisions)
  const takenAt = ({ timestamp }: Row) => Number(timestamp) || saved
  // Steps carry the time of their author's clock. If it says later than the save itself, the clock is ahead, and that
  // is subtracted. The save's own time is known to the second.
  const ahead = saved && Math.max(0, ...revisions.map((revision) => takenAt(revision) - saved - 999))
  const written = revisions
    .filter(({ operations }) => typeof operations === 'string' && operations.includes(guid))
    .flatMap((revision) =>
      recordsIn(parseJson(revision.operations))
        .filter(({ actionGuid }) => actionGuid === guid)
        .map((operation) => ({ time: takenAt(revision) - ahead, ...journalEntry(operation) })),
    )
  const others = [...new Set(written.flatMap((entry) => entry.others))].join(', ')
  return [...told, ...written].map((entry, at) => ({ ...entry, others, user, key: `${textOf(meta.guid)} ${at}` }))
}
