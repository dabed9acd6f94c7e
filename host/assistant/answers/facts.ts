import { fieldsOf, isObject } from '#libs/values'
import { knownZone, spanWords } from './moments'
import { walk, type Fields } from './reading'
import type { KeptResult } from './results'
import { nounOf, systemOf, type SystemName } from './system'
import type { ChartSource } from './types'
import { labelOf } from './words'

// What the query behind a result says of its rows, and what of its answer can be drawn at all.

export const answerOf = ({ answer }: KeptResult): Fields => fieldsOf(answer)

/** The parts of answers that the cluster counted. Others repeat the question, whose figures are the model's own. */
const COUNTED =
  'total results aggs revisions live activity execution engine_errors blueprints with_traffic per_hour busiest failures read groups counted_here'.split(
    ' ',
  )
const partsWhere = (record: unknown, isWanted: (key: string) => boolean): unknown =>
  isObject(record) ? Object.fromEntries(Object.entries(record).filter(([key]) => isWanted(key))) : record

export function countedParts(record: KeptResult): Fields {
  const parts = partsWhere(answerOf(record), (key) => COUNTED.includes(key)) as Fields
  // For how long was looked back stands beside these counts.
  for (const key of ['activity', 'execution'])
    if (parts[key]) parts[key] = partsWhere(parts[key], (one) => !one.startsWith('window_'))
  return parts
}

/** What the cluster was asked, as it understood it where it says so. */
export function queryOf(record: KeptResult): Fields {
  const { query } = answerOf(record)
  if ((record.tool === 'storage_query' || record.tool === 'system_query') && isObject(query)) return query
  return fieldsOf(record.args)
}

export const resourceOf = (record: KeptResult): SystemName | null => systemOf(record, queryOf(record))

const RECORDS: Readonly<Record<string, readonly [one: string, many: string]>> = {
  storage_revisions: ['revision', 'revisions'],
  cluster_query: ['entry', 'entries'],
}
export function nounFor(count: number, record: KeptResult): string {
  const [one, many] = RECORDS[record.tool] ?? ['record', 'records']
  return nounOf(resourceOf(record), count) ?? (count === 1 ? one : many)
}

export interface Aggregation {
  name: string
  kind: string
  params: Fields
  /** Those within it. */
  aggs: unknown
}
export function aggregationAt(aggs: unknown, name: string | undefined): Aggregation | null {
  const found = name === undefined ? null : walk(aggs, [name])
  if (!isObject(found)) return null
  const kind = Object.keys(found).find((key) => key !== 'aggs') ?? ''
  const params = found[kind]
  return { name: name!, kind, params: fieldsOf(params), aggs: found.aggs }
}

interface Step {
  aggregation: Aggregation
  /** The one group into which the path leads on; nothing where it ends. */
  group?: unknown
}
/** The aggregations on the way to what a source draws: "aggs.by_country.buckets.0.by_status" has two. */
export function stepsTo({ record, segments }: ChartSource): Step[] {
  const steps: Step[] = []
  let aggs = segments[0] === 'aggs' ? queryOf(record).aggs : null
  for (let at = 1; aggs; at += 3) {
    const aggregation = aggregationAt(aggs, segments[at])
    if (!aggregation) break
    const group = segments.length > at + 2 ? walk(record.answer, segments.slice(0, at + 3)) : undefined
    steps.push({ aggregation, group })
    aggs = isObject(group) && aggregation.aggs
  }
  return steps
}
export const sourceAggregation = (source: ChartSource): Aggregation | null =>
  stepsTo(source).at(-1)?.aggregation ?? null

const GROUP_OPTIONS =
  'field size order min_doc_count include exclude calendar_interval fixed_interval offset time_zone extended_bounds hard_bounds precision_threshold'.split(
    ' ',
  )
/** An option by which groups hold what no record does, such as a value for those without one. Null: there is none. */
export function inventingOption(aggs: unknown): string | null {
  for (const [kind, options] of Object.values(fieldsOf(aggs)).flatMap((one) => Object.entries(one ?? {}))) {
    const found = kind === 'aggs' ? inventingOption(options) : strayOption(options)
    if (found !== null) return found
  }
  return null
}
const strayOption = (options: unknown): string | null =>
  Object.keys(isObject(options) ? options : { options }).find((name) => !GROUP_OPTIONS.includes(name)) ?? null

/** The time zone in which the cluster counted, when the query named one that is known here. */
export const zoneOf = (record: KeptResult): string | null => knownZone(queryOf(record).time_zone)

function spanOf(aggregation: Aggregation | null): string | null {
  const interval = aggregation?.kind === 'date_histogram' ? aggregation.params.calendar_interval : null
  return typeof interval === 'string' ? interval : null
}
export const intervalOf = (source: ChartSource): string | null => spanOf(sourceAggregation(source))

/** The name of a group. Those of a date histogram are called by their first millisecond. */
export function groupName(
  source: ChartSource,
  field: string,
  name: unknown,
  aggregation = sourceAggregation(source),
): string {
  const interval = field === 'key' ? spanOf(aggregation) : null
  return interval !== null && typeof name === 'number'
    ? spanWords(name, interval, zoneOf(source.record))
    : labelOf(name)
}

/** Whether a field's values make a sum: an average of averages is none. */
export function isAdditive(source: ChartSource, field: string): boolean {
  if (field === 'doc_count') return true
  const inner = aggregationAt(sourceAggregation(source)?.aggs, field.split('.')[0])
  return (inner?.kind === 'sum' || inner?.kind === 'value_count') && /^[a-z0-9_]+\.value$/.test(field)
}

/** The records in categories that the cluster left out of its list. */
export function unlistedRecords({ record, segments }: ChartSource): number {
  const left = segments.at(-1) === 'buckets' && walk(record.answer, [...segments.slice(0, -1), 'sum_other_doc_count'])
  return typeof left === 'number' && left > 0 ? left : 0
}
