/*
 * Turns the results behind a chart into sentences: where the records came from, which conditions
 * picked them, how they were grouped and measured, and what was left out. The exported generator
 * gathers the uses by source id, has a run of sentences built for each result, and puts the trend
 * lines last. Phrases for fields, conditions, groupings and metrics are made first and joined
 * afterwards, an empty text standing for nothing to say. In blocked mode, totals, page notes and
 * gaps are withheld, while place, conditions and measure are still told. No state is kept between
 * calls.
 */
import { fieldsOf, isObject, textOf } from '#libs/values'
import { evidenceSentences, gapSentence } from './evidence'
import {
  aggregationAt,
  answerOf,
  groupName,
  intervalOf,
  nounFor,
  queryOf,
  resourceOf,
  sourceAggregation,
  stepsTo,
  zoneOf,
  type Aggregation,
} from './facts'
import { wallOf } from './moments'
import type { KeptResult } from './results'
import type { Steps } from './steps'
import { countedHere, placeOf, systemFieldWords, timeFieldOf, toolSentence, type SystemName } from './system'
import type { ChartSource, ChartUse } from './types'
import { countWords, nameWords, plain, quotedText } from './words'

// The line under a chart that says how its figures were counted. All of it comes from the query and the cluster's answer.

export const SENTENCE_CHARS = 400
const VALUE_CHARS = 60
const FIELD_CHARS = 120
const ZONE_CHARS = 40
const DAY_MS = 86_400_000

/** How metrics are said: drawn by themselves, and for each group. */
const METRICS: Readonly<Record<string, readonly [alone: string, perGroup: string]>> = {
  sum: ['summed', 'summing'],
  avg: ['averaged', 'averaging'],
  min: ['the lowest', 'the lowest'],
  max: ['the highest', 'the highest'],
  value_count: ['counted values of', 'counting values of'],
  cardinality: ['counted distinct', 'counting distinct'],
}
const BOUNDS: Readonly<Record<string, string>> = { gte: 'from', gt: 'after', lte: 'up to', lt: 'before' }
/** All that is said of a summary whose figures can't be trusted. */
const READ_FROM: Readonly<Record<string, string>> = {
  flow_health: "From the flow's health on the cluster.",
  blueprints_activity: "From the flows' trigger counters on the cluster.",
  engine_errors: 'From the cluster log.',
}

/**
 * Three words a, b, c give "a, b and c"; one is returned as it is, and an empty list gives the
 * empty text.
 */
const listWords = (words: readonly string[]): string =>
  words.length > 1 ? `${words.slice(0, -1).join(', ')} and ${words.at(-1)}` : (words[0] ?? '')
/**
 * Drops empty texts as well as repeats, and keeps the order of first appearance, so callers may
 * pass phrases that came out empty.
 */
const distinct = (words: readonly string[]): string[] => [...new Set(words.filter(Boolean))]

/**
 * The system's own wording for a field wins. Otherwise a trailing ".keyword" and a leading
 * "_meta." are cut off, so "_meta.created" is named from "created" alone.
 */
const fieldWords = (field: unknown, resource: SystemName | null): string =>
  systemFieldWords(resource, textOf(field)) ??
  nameWords(
    textOf(field)
      .replace(/\.keyword$/, '')
      .replace(/^_meta\./, ''),
    FIELD_CHARS,
  )

/**
 * Values that are not strings go through JSON, so numbers, booleans and null appear without the
 * marks that set off a text.
 */
const quoted = (value: unknown): string =>
  typeof value === 'string' ? quotedText(value, VALUE_CHARS) : plain(JSON.stringify(value), VALUE_CHARS)

/** A bound in seconds as its date. One at midnight is named by the day that begins there, wherever the query counted. */
function boundWords(value: unknown, zone: string | null): string {
  const seconds = Number(textOf(value) || NaN)
  // The test is negated so that NaN lands here too: whatever is not a number of seconds from 1e9
  // up to 1e11 is said as it was written.
  if (!(seconds >= 1e9 && seconds < 1e11)) return textOf(value)
  const utc = new Date(seconds * 1000)
  const own = zone === null ? utc : wallOf(seconds * 1000, zone)
  const isMidnight = own.getTime() % DAY_MS === 0
  // For 1700002800 (23:00 UTC on 2023-11-14) in a zone one hour ahead, the wall clock reads
  // midnight, so the day is 2023-11-15, where UTC would give 2023-11-14. A bound at another hour
  // is dated in UTC.
  return (isMidnight ? own : utc).toISOString().slice(0, 10)
}

/**
 * Gives one phrase per condition, in a fixed order: filters, ranges, fields that must be set,
 * creation time, search text. The brief form differs just in giving the number of values of an "is
 * one of" list in place of the values.
 */
function conditions(record: KeptResult, isBrief: boolean): string[] {
  const query = queryOf(record)
  const words = (field: unknown) => fieldWords(field, resourceOf(record))
  const bound = (value: unknown) => boundWords(value, zoneOf(record))
  const { filter, filters, range, exists, since } = query
  // An object in `filter` takes precedence; `filters` is read only without one.
  const wanted = isObject(filter) ? filter : fieldsOf(filters)
  const oneOf = (values: readonly unknown[]) =>
    isBrief ? `${countWords(values.length)} values` : values.map(quoted).join(', ')
  return [
    ...Object.entries(wanted).map(([field, value]) =>
      Array.isArray(value) ? `${words(field)} is one of ${oneOf(value)}` : `${words(field)} is ${quoted(value)}`,
    ),
    ...Object.entries(fieldsOf(range)).map(([field, bounds]) => {
      // A range such as { gte: 5, lt: 10 } becomes "from 5 and before 10". A side missing from the
      // table is said by its own key, and the own-property check keeps inherited names from
      // matching.
      const said = Object.entries(fieldsOf(bounds)).map(
        ([side, value]) => `${Object.hasOwn(BOUNDS, side) ? BOUNDS[side] : side} ${bound(value)}`,
      )
      return `${words(field)} ${said.join(' and ')}`
    }),
    ...(Array.isArray(exists) ? exists : []).map((field) => `${words(field)} is set`),
    ...(typeof since === 'number' ? [`created from ${bound(since >= 1e11 ? since / 1000 : since)}`] : []),
    ...(typeof query.query === 'string' && query.query ? [`matching ${quoted(query.query)}`] : []),
  ]
}

/** The first sentence of a result: only its conditions give way where it would be too long. */
function sentenceOf(record: KeptResult, head: string, measure: string): string {
  const tail = measure && `, ${measure}`
  // What is left for the conditions: a head of 60 characters and a tail of 32 leave 400 - 60 - 32
  // - 8 = 300, the 8 being " where .".
  const room = SENTENCE_CHARS - head.length - tail.length - ' where .'.length
  const [full = '', brief = ''] = [false, true].map((isBrief) => conditions(record, isBrief).join(' and '))
  const fitting = [full, brief].find((text) => text.length <= room)
  // The full text is tried first, then the brief one. If neither fits, the brief text is cut to
  // the room, unless fewer than 20 characters remain, when a fixed phrase replaces it. Without
  // conditions the text is empty and the "where" part falls away.
  const said = fitting ?? (room >= 20 ? plain(brief, room) : 'a filter too long to say here')
  return `${head}${said && ` where ${said}`}${tail}.`
}

/**
 * What one use contributes: groupings from the outermost inwards, possibly with empty texts among
 * them, and a measure that is empty when records are merely counted.
 */
interface Measured {
  groupings: string[]
  measure: string
}
/** What a metric measures, in words; the empty text when it is none. */
function metricWords(aggregation: Aggregation | null | undefined, form: 0 | 1, resource: SystemName | null): string {
  if (!aggregation || !Object.hasOwn(METRICS, aggregation.kind)) return ''
  const { kind, params } = aggregation
  const approximate = kind === 'cardinality' ? ' (approximate)' : ''
  // `form` picks the column of the table: a sum of amount is "summed amount" for 0 and "summing
  // amount" for 1.
  return `${METRICS[kind]![form]} ${fieldWords(params.field, resource)}${approximate}`
}

function groupingWords({ kind, params }: Aggregation, record: KeptResult): string {
  const words = fieldWords(params.field, resourceOf(record))
  if (kind === 'terms') return `grouped by ${words}`
  if (kind !== 'date_histogram') return ''
  // A zone set on the histogram itself goes before that of the query.
  const zone = params.time_zone || queryOf(record).time_zone
  const where = typeof zone === 'string' && zone ? ` in ${plain(zone, ZONE_CHARS)} time` : ''
  // Records are grouped by these times by default in speech, so a daily histogram reads "per day",
  // while another field gives "per day of" and its name.
  const of = words === 'created' || words === 'logged' ? '' : ` of ${words}`
  return `per ${textOf(params.calendar_interval) || 'interval'}${of}${where}`
}

/**
 * Walks the aggregations on the source's path and then looks inside the last one. For
 * "aggs.by_country.buckets" with the field "revenue.value", the step gives the grouping, and the
 * part before the dot finds the metric "revenue" within it.
 */
function measureParts({ source, field, split }: ChartUse): Measured {
  const { record } = source
  const resource = resourceOf(record)
  const steps = stepsTo(source)
  const aggregation = steps.at(-1)?.aggregation
  const nameOf = (one: Aggregation, key: unknown) =>
    one.kind === 'date_histogram' ? groupName(source, 'key', key, one) : quoted(key)
  // Of one group alone, the line would else speak as if it were all of them.
  const groupings = steps.flatMap(({ aggregation: one, group }) => [
    groupingWords(one, record),
    isObject(group) ? `only ${nameOf(one, group.key)}` : '',
  ])
  const alone = metricWords(aggregation, steps.length > 1 ? 1 : 0, resource)
  // Either nothing is aggregated, or the path ends at a metric itself; in both cases there is no
  // inner split or metric to look for.
  if (!aggregation || alone) return { groupings, measure: alone }
  const parts = aggregationAt(aggregation.aggs, split?.split('.')[0])
  const parting = parts && groupingWords(parts, record).replace(/^grouped /, '')
  // With a split, the metric sits one level deeper, inside the splitting aggregation, so it is
  // looked up there first.
  const measured = aggregationAt((parts ?? aggregation).aggs, field?.split('.')[0])
  return { groupings: [...groupings, parting ? `split ${parting}` : ''], measure: metricWords(measured, 1, resource) }
}

/** "summing amount and refunded": a first word that all share is said once. */
function joinMetrics(given: readonly string[]): string {
  // "summing amount" and "summing refunded" share "summing", which is cut from the second. The
  // comparison includes the space after the word, so a longer word that merely starts alike does
  // not count as shared.
  const metrics = distinct(given)
  const [first = ''] = metrics[0]?.split(' ') ?? []
  const isShared = metrics.every((metric) => metric.startsWith(`${first} `))
  return listWords(isShared ? metrics.map((metric, i) => (i ? metric.slice(first.length + 1) : metric)) : metrics)
}

function placeWords(record: KeptResult): string {
  const [query, answer] = [queryOf(record), answerOf(record)]
  // The query's name for the place is preferred, the answer's being used when the query has none.
  const named = (key: string) => plain(query[key] || answer[key], VALUE_CHARS)
  const place = placeOf(resourceOf(record))
  if (record.tool === 'storage_query') return `Counted in storage "${named('storage')}"`
  if (record.tool === 'storage_revisions') return `From the revisions of one record in storage "${named('storage')}"`
  if (record.tool === 'system_query') return `Counted in ${place ?? `"${named('resource')}"`}`
  const resource = place ?? named('resource')
  return resource ? `From ${resource} on the cluster` : 'From the cluster'
}

/** Which of the matching records were drawn, when only some came back. */
function pageNote(record: KeptResult, uses: readonly ChartUse[]): string {
  const [answer, resource] = [answerOf(record), resourceOf(record)]
  // Only lists of documents can be a page of something larger, so uses that read groups or totals
  // do not lead to a note.
  const list = uses.map(({ source }) => source.segments[0]).find((key) => key === 'results' || key === 'revisions')
  const page = list && answer[list]
  const { total } = answer
  if (!Array.isArray(page) || typeof total !== 'number' || page.length >= total) return ''
  const { sort } = queryOf(record)
  const { field, order } = fieldsOf(sort)
  const time = timeFieldOf(resource)
  // Without a sort field the time field is assumed, and any order but "asc" counts as descending.
  // A page of 50 out of 1200 with no sort is therefore called the 50 newest.
  const sorted = typeof field === 'string' ? field : time
  const isAscending = order === 'asc'
  const [count, noun] = [countWords(page.length), nounFor(page.length, record)]
  const which =
    sorted === time || sorted === '_meta.created'
      ? `${count} ${isAscending ? 'oldest' : 'newest'} ${noun}`
      : `${count} ${noun} with the ${isAscending ? 'lowest' : 'highest'} ${plain(fieldWords(sorted, resource), 40)}`
  return `Drawn from the ${which}, of ${countWords(total)}.`
}

function* gapOf(record: KeptResult, uses: readonly ChartUse[]): Steps<string> {
  for (const { source } of uses) {
    const { segments } = source
    // Restricted to groups at the top level, such as "aggs.by_country.buckets": the gap is
    // measured against the answer's total, which does not apply to groups inside another group.
    const aggregation = segments.length === 3 && segments[2] === 'buckets' ? sourceAggregation(source) : null
    if (!aggregation) continue
    const words = fieldWords(aggregation.params.field, resourceOf(record))
    const gap = yield* gapSentence(answerOf(record), aggregation, words, (count) => nounFor(count, record))
    if (gap) return gap
  }
  return ''
}

/** All that is said of one result. */
function* resultSentences(uses: readonly ChartUse[], isBlocked: boolean): Steps<string[]> {
  // The caller creates a list together with its first use, so there is one here; all uses in it
  // share this source id, and its record speaks for them.
  const { source } = uses[0]!
  const { record } = source
  const zone = zoneOf(record)
  if (isBlocked && Object.hasOwn(READ_FROM, record.tool)) return [READ_FROM[record.tool]!]
  const own = isBlocked ? null : toolSentence(record, source.segments[0])
  // An old answer would else pass for one of today: "in the last 24 hours".
  if (own) return [...own, ...evidenceSentences(record, zone)]

  // Trend uses get a sentence of their own at the end, so their measure is kept out of this one.
  const measured = uses.filter(({ role }) => role !== 'trend').map(measureParts)
  const groupings = distinct(measured.flatMap((one) => one.groupings))
  const measure = [...groupings, joinMetrics(measured.map((one) => one.measure))].filter(Boolean).join(', ')
  const place = placeWords(record)
  // Returns before the total is read, so no count of records enters the sentence.
  if (isBlocked) return [sentenceOf(record, `${place}: the records`, measure), ...evidenceSentences(record, zone)]

  const answer = answerOf(record)
  const noun = (count: number): string => nounFor(count, record)
  const { total } = answer
  // Without a numeric total the place stands alone; a total that is a lower bound is marked "at
  // least".
  const all =
    typeof total === 'number'
      ? `: ${answer.total_at_least === true ? 'at least ' : ''}${countWords(total)} ${noun(total)}`
      : ''
  // Parts with nothing to say may be empty here; the exported generator filters them out.
  return [
    sentenceOf(record, place + all, measure),
    countedHere(answer, noun, intervalOf(source), zone),
    pageNote(record, uses),
    yield* gapOf(record, uses),
    ...evidenceSentences(record, zone),
  ]
}

function trendSentence(source: ChartSource, field: string | null): string {
  const { groupings, measure } = measureParts({ source, field })
  const phrase = [...groupings, measure].filter(Boolean).join(', ')
  // An empty phrase is returned as it is, so no half sentence is made.
  return phrase && `The line under it is ${phrase}.`
}

/** `isBlocked`: the cluster warned of the figures, so none is said. */
export function* countedSentences(uses: readonly ChartUse[], isBlocked: boolean): Steps<string[]> {
  // A Map keeps insertion order, so results are described in the order in which the chart first
  // uses them, and several series from one result do not repeat its sentences.
  const results = new Map<string, ChartUse[]>()
  for (const use of uses) results.set(use.source.id, [...(results.get(use.source.id) ?? []), use])
  const sentences: string[] = []
  for (const own of results.values()) sentences.push(...(yield* resultSentences(own, isBlocked)))
  const trends = uses.filter(({ role }) => role === 'trend')
  return [...sentences, ...trends.map(({ source, field }) => trendSentence(source, field))].filter(Boolean)
}
