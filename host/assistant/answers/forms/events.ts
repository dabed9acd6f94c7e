/*
 * Turns rows into a list of events in the order of time, and one revision into a list of its
 * changed fields. For a timeline, each source first gets a mapping that says which fields hold the
 * moment, the words and the warning; the rows of all sources are then merged, cut to the latest
 * ones and described through the mapping of the source they came from. Both forms read changes
 * through the same reader. Refusals throw, so the code after one can rely on what was checked.
 */
import { fieldsOf, isObject } from '#libs/values'
import { resourceOf } from '../facts'
import { toMs } from '../moments'
import { checkPath, leastOf, rowsOf, textColumn, valueAt, type Fields } from '../reading'
import { each, mapped } from '../steps'
import { timelineOf, type TimelineMapping, type Warn } from '../system'
import type { Builder, ChartSource } from '../types'
import { CELL_CHARS, labelOf, plain, refuse, shownValue } from '../words'

// What happened: events in the order of time, and the changes of one revision.

const MAX_EVENTS = 100
const MAX_CHANGES = 20
const MAX_WARN_VALUES = 20
const EVENT_CHARS = 160
/** What a timeline can be told of its rows: by the call, or for one of its sources. */
export const TIMELINE_KEYS = ['at', 'text', 'detail', 'warn', 'changes'] as const

interface Change {
  field: string
  old: string
  new: string
}
/**
 * Anything but an array counts as no changes. Entries that are not objects are dropped before the
 * cut, so they use up none of the 20 places.
 */
const changesOf = (value: unknown): Change[] =>
  (Array.isArray(value) ? value : [])
    .filter(isObject)
    .slice(0, MAX_CHANGES)
    .map((change) => ({
      field: labelOf(change.field),
      old: shownValue(change.old),
      new: shownValue(change.new),
    }))

/**
 * Accepts exactly one of two shapes, a threshold in `from` or a list in `in`. An unknown key fails
 * the check, so a misspelt one is refused rather than ignored. Listed values must be primitives
 * because `isFlagged` compares them with ===.
 */
function isWarn(warn: unknown): warn is Warn {
  if (!isObject(warn) || typeof warn.field !== 'string') return false
  if (Object.keys(warn).some((key) => !['field', 'from', 'in'].includes(key))) return false
  const { from, in: values } = warn
  if (from !== undefined) return values === undefined && typeof from === 'number'
  const isValue = (value: unknown) => ['string', 'number', 'boolean'].includes(typeof value)
  return Array.isArray(values) && values.length > 0 && values.length <= MAX_WARN_VALUES && values.every(isValue)
}

function mappingOf(args: Fields, { record, entry }: ChartSource): TimelineMapping {
  const usual = timelineOf(resourceOf(record))
  // What the source's own entry says wins over the call, and the call over the usual mapping of
  // the resource. Null counts as not given.
  const given = (key: (typeof TIMELINE_KEYS)[number]): unknown => entry[key] ?? args[key]
  // The names on the left must stand in the order of TIMELINE_KEYS, as they are matched by
  // position.
  const [at, text, detail, warn, changes] = TIMELINE_KEYS.map((key) => given(key) ?? usual?.[key])
  if (typeof at !== 'string') return refuse("A timeline needs `at`, the field that holds each event's moment.")
  checkPath(at, 'at')
  if (!Array.isArray(text) || !text.length || text.length > 3 || !text.every((field) => typeof field === 'string'))
    return refuse('A timeline needs `text`, 1 to 3 fields whose values say what happened, such as ["method", "uri"].')
  for (const field of text) checkPath(field, 'text')
  if (warn !== undefined && !isWarn(warn))
    return refuse(
      `\`warn\` is { "field": "status_code", "from": 400 } (flagged when that field is at least \`from\`) or { "field": "level", "in": ["error", "fatal"] } (flagged at one of 1 to ${MAX_WARN_VALUES} values).`,
    )
  const nameOf = (key: string, value: unknown): string | undefined =>
    value === undefined || typeof value === 'string' ? value : refuse(`\`${key}\` is the name of a field.`)
  // The fallback belongs to the usual text fields. Once a call or an entry names its own, an event
  // without words gets the placeholder instead of values from fields nobody asked for.
  return {
    at,
    text,
    fallback: given('text') ? undefined : usual?.fallback,
    detail: nameOf('detail', detail),
    warn,
    changes: nameOf('changes', changes),
  }
}

function wordsOf(row: Fields, fields: readonly string[] = []): string {
  // Absent and empty values stay empty strings and are kept from `labelOf`, so they do not turn
  // into words of their own.
  const values = fields.map((field) => valueAt(row, field) ?? '')
  return plain(values.map((value) => (value === '' ? '' : labelOf(value, EVENT_CHARS))).join(' '), EVENT_CHARS)
}

function isFlagged(row: Fields, warn: Warn | undefined): boolean {
  const value = warn && valueAt(row, warn.field)
  if (!warn || value === undefined) return false
  // No conversion takes place: with a `from` of 400 the number 500 is flagged and the string "500"
  // is not.
  return 'from' in warn ? typeof value === 'number' && value >= warn.from : warn.in.some((one) => one === value)
}

const changeLine = (changes: readonly Change[]): string =>
  plain(changes.map((change) => `${change.field}: ${change.old} → ${change.new}`).join(', '), CELL_CHARS)

/**
 * Works in two passes: the first reads the moments of every source, the second keeps the rows late
 * enough to show. `times` has one entry per row, null where there is no moment, so an index means
 * the same row in both lists.
 */
export const timeline: Builder = function* (args, sources) {
  const found: { mapping: TimelineMapping; rows: Fields[]; times: (number | null)[] }[] = []
  for (const source of sources) {
    const mapping = mappingOf(args, source)
    const rows = rowsOf(source)
    found.push({ mapping, rows, times: yield* mapped(rows, (row) => toMs(valueAt(row, mapping.at))) })
  }
  const times = ([] as (number | null)[]).concat(...found.map((one) => one.times))
  const count = times.filter((at) => at !== null).length
  if (!count) refuse('None of the rows has a moment at `at`, so there is no timeline to draw.')
  // Taken over all sources together, so the events shown are the latest overall and not the latest
  // of each source.
  const least = yield* leastOf(times, MAX_EVENTS)
  const all: { row: Fields; mapping: TimelineMapping; at: number }[] = []
  for (const { mapping, rows, times: own } of found)
    yield* each(own, (at, i) => void (at !== null && at >= least && all.push({ row: rows[i]!, mapping, at })))
  // Several rows can share the moment at the threshold, so the exact cut to 100 comes after
  // sorting. The sort is stable: events at one moment keep the order of their sources and rows.
  const latest = all.toSorted((a, b) => a.at - b.at).slice(-MAX_EVENTS)
  const events = latest.map(({ row, mapping: { text, fallback, detail, warn, changes }, at }, i) => ({
    at,
    text: wordsOf(row, text) || wordsOf(row, fallback) || '(no description)',
    detail: detail === undefined ? '' : labelOf(valueAt(row, detail)),
    warn: isFlagged(row, warn),
    changes: changes === undefined ? [] : changesOf(valueAt(row, changes)),
    gap: i === 0 ? null : at - latest[i - 1]!.at,
  }))
  return {
    plot: { events },
    table: {
      columns: [
        { label: 'Time', format: 'time' },
        textColumn('Event'),
        textColumn('Detail'),
        { label: 'After', format: 'duration', align: 'end' },
      ],
      rows: events.map(({ at, text, detail, changes, gap }) => [
        at,
        text,
        changes.length ? changeLine(changes) : detail,
        gap === null ? null : gap / 1000,
      ]),
    },
    notes: [
      ...(latest.length < count ? [`Showing the latest ${latest.length} of ${count} events.`] : []),
      'The time between events is worked out by Kelm Studio.',
    ],
  }
}

export const diff: Builder = ({ changes: field = 'changes' }, sources) => {
  if (sources.length > 1) refuse('A diff shows one revision.')
  if (typeof field !== 'string') return refuse('`changes` is the name of the field that holds the list of changes.')
  const { value, path, id } = sources[0]!
  // The path may point at the list of changes itself or at the revision that holds it under
  // `field`.
  const list = Array.isArray(value) ? value : valueAt(value, field)
  if (!Array.isArray(list))
    refuse(`"${path}" in ${id} is not a revision. Point \`from.path\` at one, such as "revisions.0".`)
  const changes = changesOf(list)
  if (!changes.length) refuse('That revision changed no fields, so there is no diff to draw. Say so in words.')
  const revision: Fields = fieldsOf(value)
  const wordsAt = (key: string): string => (typeof revision[key] === 'string' ? labelOf(revision[key]) : '')
  return {
    plot: { at: toMs(revision.at), user: wordsAt('user'), action: wordsAt('action'), changes },
    table: {
      columns: ['Field', 'Before', 'After'].map(textColumn),
      rows: changes.map((change) => [change.field, change.old, change.new]),
    },
  }
}
