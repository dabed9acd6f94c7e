import { isSpan, isTimeZone, nextSpan, spanStart } from '#libs/time-zones'
import { numberOf, objectOf, optionsOf, refuse } from './body'
import { fieldOf, textOf, type Field } from './fields'

type Aggregation = (records: readonly object[]) => Record<string, unknown>
type Aggregations = Record<string, Aggregation>
type Value = string | number | boolean

const METRICS: Record<string, (values: readonly Value[]) => number | null> = {
  max: (values) => values.reduce<number | null>((most, value) => Math.max(most ?? -Infinity, Number(value)), null),
  min: (values) => values.reduce<number | null>((least, value) => Math.min(least ?? Infinity, Number(value)), null),
  sum: (values) => sumOf(values),
  avg: (values) => (values.length === 0 ? null : sumOf(values) / values.length),
  value_count: (values) => values.length,
  cardinality: (values) => new Set(values).size,
}

const sumOf = (values: readonly Value[]) => values.reduce<number>((sum, value) => sum + Number(value), 0)

/** The aggregations that are asked for under `aggs`, by name, ready to be worked out over any list of records. */
export function aggregationsOf(input: unknown): Aggregations {
  return Object.fromEntries(
    Object.entries(objectOf(input, 'aggs')).map(([name, asked]) => {
      const { aggs = {}, ...kinds } = objectOf(asked, name)
      const [entry, ...more] = Object.entries(kinds)
      if (!entry || more.length > 0) refuse(`${name} must hold one aggregation`)
      return [name, aggregationOf(...entry, aggregationsOf(aggs))]
    }),
  )
}

export function aggregated(aggregations: Aggregations, records: readonly object[]): Record<string, unknown> {
  return Object.fromEntries(Object.entries(aggregations).map(([name, work]) => [name, work(records)]))
}

function aggregationOf(kind: string, input: unknown, inner: Aggregations): Aggregation {
  if (kind === 'terms') return byTerm(input, inner)
  if (kind === 'date_histogram') return byTime(input, inner)
  const metric = Object.hasOwn(METRICS, kind) ? METRICS[kind] : undefined
  if (!metric) refuse(`Unknown aggregation: ${kind}`)
  const field = fieldIn(optionsOf(input, kind, ['field']), kind)
  return (records) => ({ value: metric(records.flatMap((record) => valuesIn(field, record))) })
}

function byTerm(input: unknown, inner: Aggregations): Aggregation {
  const options = optionsOf(input, 'terms', ['field', 'size', 'order'])
  const field = fieldIn(options, 'terms')
  const size = numberOf(options.size, 'size', 10)
  const [by = '_count', direction = 'desc'] = Object.entries(objectOf(options.order ?? {}, 'order'))[0] ?? []
  const sign = String(direction).toLowerCase() === 'desc' ? -1 : 1
  const name = by.replace(/\.value$/, '')
  if (name !== '_count' && name !== '_key' && !Object.hasOwn(inner, name)) refuse(`Unknown in order: ${by}`)

  return (records) => {
    const groups = grouped(records, (record) => new Set(valuesIn(field, record)))
    const buckets = [...groups].map(([key, members]) => bucketOf({ key }, members, inner))
    const rank = (bucket: Bucket): Value => {
      if (name === '_count') return bucket.doc_count
      return name === '_key' ? bucket.key : Number((bucket[name] as { value?: unknown }).value ?? -Infinity)
    }
    buckets.sort((a, b) => sign * compare(rank(a), rank(b)) || compare(a.key, b.key))
    const others = buckets.slice(size).reduce((sum, bucket) => sum + bucket.doc_count, 0)
    return { buckets: buckets.slice(0, size), sum_other_doc_count: others }
  }
}

/**
 * Buckets by the calendar of a time zone, else of UTC, their keys in milliseconds; empty ones between them too, unless
 * told otherwise.
 */
function byTime(input: unknown, inner: Aggregations): Aggregation {
  const options = optionsOf(input, 'date_histogram', ['field', 'calendar_interval', 'min_doc_count', 'time_zone'])
  const field = fieldIn(options, 'date_histogram')
  const least = numberOf(options.min_doc_count, 'min_doc_count', 0)
  const { calendar_interval: span, time_zone: zone = 'UTC' } = options
  if (!isSpan(span)) refuse(`Unknown calendar_interval: ${String(span)}`)
  if (!isTimeZone(zone)) refuse(`Unknown time_zone: ${String(zone)}`)
  const startsIn = (record: object) => {
    const times = valuesIn(field, record).map(millisecondsOf).filter(Number.isFinite)
    return new Set(times.map((time) => spanStart(time, span, zone)))
  }

  return (records) => {
    const groups = grouped(records, startsIn)
    const starts = [...groups.keys()].toSorted((a, b) => a - b)
    const buckets: Bucket[] = []
    const last = starts.at(-1) ?? -Infinity
    for (let key = starts[0] ?? Infinity; key <= last; key = nextSpan(key, span, zone)) {
      const members = groups.get(key) ?? []
      if (members.length < least) continue
      buckets.push(bucketOf({ key, key_as_string: new Date(key).toISOString() }, members, inner))
    }
    return { buckets }
  }
}

interface Bucket extends Record<string, unknown> {
  key: Value
  doc_count: number
}

function bucketOf<T extends { key: Value }>(head: T, members: readonly object[], inner: Aggregations): Bucket {
  return { ...head, doc_count: members.length, ...aggregated(inner, members) }
}

function grouped<K>(records: readonly object[], keysOf: (record: object) => Iterable<K>): Map<K, object[]> {
  const groups = new Map<K, object[]>()
  for (const record of records) {
    for (const key of keysOf(record)) {
      const group = groups.get(key)
      if (group) group.push(record)
      else groups.set(key, [record])
    }
  }
  return groups
}

function fieldIn(options: Record<string, unknown>, place: string): Field {
  return typeof options.field === 'string' ? fieldOf(options.field) : refuse(`${place} must name a field`)
}

function valuesIn(field: Field, record: object): Value[] {
  const values: Value[] = []
  field.some(record, (value) => {
    if (textOf(value) !== undefined) values.push(value as Value)
    return false
  })
  return values
}

// Records hold seconds, documents also milliseconds and texts.
function millisecondsOf(value: Value): number {
  if (typeof value !== 'number') return Date.parse(String(value))
  return value >= 100_000_000_000 ? value : value * 1000
}

function compare(a: Value, b: Value): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}
