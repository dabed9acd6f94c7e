// Groups and figures over records, as a cluster's search works them out. For clusters that don't do so for their own
// records.

import { isSpan, isTimeZone, nextSpan, spanStart } from '#libs/time-zones'
import { isObject } from '#libs/values'
import { Refusal } from '../refusals'

/**
 * Maps the name of a group, or of a part within it, to its result.
 */
type Groups = Record<string, unknown>
type Value = string | number | boolean
type Bucket = { key: Value; doc_count: number; [name: string]: unknown }

/**
 * Times below this are taken as seconds and multiplied by 1000: 1700000000 becomes 1700000000000,
 * while a value that is already that large stays as it is.
 */
const MILLISECONDS = 1e11

/**
 * What doesn't convert to a finite number drops out here, so a text such as "n/a" leaves a sum,
 * minimum or maximum untouched.
 */
const numbers = (values: readonly Value[]) => values.map(Number).filter(Number.isFinite)
const sum = (values: readonly Value[]) => numbers(values).reduce((all, value) => all + value, 0)

const METRICS: Record<string, (values: readonly Value[]) => number | null> = {
  sum,
  avg: (values) => (values.length > 0 ? sum(values) / values.length : null),
  // Null when no number is left, so that an empty group isn't mistaken for one whose least value
  // is 0.
  min: (values) => numbers(values).reduce<number | null>((least, one) => Math.min(least ?? one, one), null),
  max: (values) => numbers(values).reduce<number | null>((most, one) => Math.max(most ?? one, one), null),
  value_count: (values) => values.length,
  // Compares by identity, so 1 and "1" count as two.
  cardinality: (values) => new Set(values).size,
}

/** All values of a field, also those in lists. */
function valuesIn(value: unknown, path: readonly string[]): Value[] {
  // A list may stand at any depth of the path: `items.price` over {items: [{price: 2}, {price:
  // 3}]} gives 2 and 3.
  if (Array.isArray(value)) return value.flatMap((entry) => valuesIn(entry, path))
  const [name, ...rest] = path
  if (name !== undefined) return isObject(value) && Object.hasOwn(value, name) ? valuesIn(value[name], rest) : []
  return value === null || value === undefined || isObject(value) ? [] : [value as Value]
}

function grouped(records: readonly object[], keysOf: (record: object) => Value[]): Map<Value, object[]> {
  const groups = new Map<Value, object[]>()
  for (const record of records) {
    // The set keeps a record from counting twice in one group when its list repeats a value. With
    // different values it joins several groups.
    for (const key of new Set(keysOf(record))) {
      const members = groups.get(key)
      if (members) members.push(record)
      else groups.set(key, [record])
    }
  }
  return groups
}

interface Work {
  records: readonly object[]
  options: Record<string, unknown>
  valuesOf(record: object): Value[]
  bucketOf(key: Value, members?: readonly object[]): Bucket
}

function byTerm({ records, options, valuesOf, bucketOf }: Work): Groups {
  const { size = 10, order = {} } = options
  // Only the first entry of `order` counts.
  const [[by, direction] = ['_count', 'desc']] = Object.entries(order as Record<string, unknown>)
  const sign = direction === 'asc' ? 1 : -1
  // Besides `_count` and `_key`, a bucket can be ranked by a nested figure, named either `total`
  // or `total.value`. A missing or null figure ranks as 0.
  const rank = (bucket: Bucket): Value => {
    if (by === '_count') return bucket.doc_count
    return by === '_key' ? bucket.key : Number((bucket[by.replace(/\.value$/, '')] as Groups | undefined)?.value ?? 0)
  }
  const buckets = [...grouped(records, valuesOf)].map(([key, members]) => bucketOf(key, members))
  // Sorting has to come before the cut to `size`, or the wrong buckets would remain. Ties keep the
  // order in which their values first appeared.
  buckets.sort((a, b) => (rank(a) === rank(b) ? 0 : rank(a) > rank(b) ? sign : -sign))
  const others = buckets.slice(Number(size)).map(({ doc_count }) => doc_count)
  return { buckets: buckets.slice(0, Number(size)), sum_other_doc_count: sum(others) }
}

/**
 * Buckets come out oldest first, which `countedHere` relies on when it drops the first one as
 * incomplete.
 */
function byTime({ records, options, valuesOf, bucketOf }: Work): Groups {
  const { calendar_interval: span, time_zone: zone = 'UTC', min_doc_count = 0 } = options
  if (!isSpan(span) || !isTimeZone(zone))
    throw new Refusal('A date_histogram needs `calendar_interval`, such as "day".')
  const startOf = (time: number) => spanStart(time < MILLISECONDS ? time * 1000 : time, span, zone)
  const groups = grouped(records, (record) => numbers(valuesOf(record)).map(startOf))
  const starts = [...groups.keys()].map(Number).toSorted((a, b) => a - b)
  const buckets: Bucket[] = []
  // Walks span by span, so that spans without records get a bucket too. `nextSpan` has to land
  // exactly on the keys from `spanStart`, or the lookup misses their records. Without any times,
  // Infinity ends the loop before it starts.
  for (let key = starts[0] ?? Infinity; key <= (starts.at(-1) ?? 0); key = nextSpan(key, span, zone))
    buckets.push(bucketOf(key, groups.get(key)))
  return { buckets: buckets.filter(({ doc_count }) => doc_count >= Number(min_doc_count)) }
}

/**
 * Unlike in groups, a value that one record repeats in a list counts each time.
 */
const measured =
  (metric: (values: readonly Value[]) => number | null) =>
  ({ records, valuesOf }: Work): Groups => ({ value: metric(records.flatMap(valuesOf)) })

/**
 * A map, unlike a plain object, finds nothing under inherited names such as "constructor", so
 * these are refused as well.
 */
const KINDS = new Map<string, (work: Work) => Groups>([
  ['terms', byTerm],
  ['date_histogram', byTime],
  ...Object.entries(METRICS).map(([kind, metric]) => [kind, measured(metric)] as const),
])

/** The groups that are asked for under `aggs`, by name. */
export const groupsOver = (records: readonly object[], asked: Groups): Groups =>
  Object.fromEntries(
    Object.entries(asked).map(([name, group]) => {
      const { aggs = {}, ...kinds } = group as Groups
      // Once `aggs` is split off, the first remaining entry names the kind.
      const [[kind = '', given] = []] = Object.entries(kinds)
      const work = KINDS.get(kind)
      if (!work || !isObject(given)) throw new Refusal(`This cluster can't group by "${kind}".`)
      // Records hold the value under the plain name, so `user.name.keyword` is read as `user`,
      // then `name`.
      const path = String(given.field)
        .replace(/\.keyword$/, '')
        .split('.')
      // Nested groups see only the members of their bucket. An empty bucket still gets them, with
      // a sum of 0 or a null average.
      const bucketOf = (key: Value, members: readonly object[] = []): Bucket => ({
        key,
        doc_count: members.length,
        ...groupsOver(members, aggs as Groups),
      })
      return [name, work({ records, options: given, valuesOf: (record) => valuesIn(record, path), bucketOf })]
    }),
  )
