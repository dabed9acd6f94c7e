/*
 * Turns rows into series that share one list of categories, in one of two ways: from buckets
 * nested in each row of one result, or from several sources with one series each. In both, a
 * series is asked for its value by the place of a category and answers null where it has none.
 * Names are matched by the identity that `keyOf` gives them, and places are handed out in order of
 * first appearance. The small helpers settle which field a source measures, what a series is
 * called and how many are shown.
 */
import { isObject } from '#libs/values'
import { aggregationAt, groupName, sourceAggregation } from '../facts'
import {
  axisIfGiven,
  checkKeys,
  checkPath,
  keyOf,
  numberAt,
  rowsOf,
  valueAt,
  walk,
  type Axis,
  type Fields,
} from '../reading'
import { each, mapped, type Steps } from '../steps'
import type { ChartSource } from '../types'
import { LABEL_CHARS, modelText, refuse } from '../words'

export interface Series {
  label: string
  /** Of a row or category, by its place. */
  valueAt(place: number): number | null
}
/** `categories` are as the cluster wrote them. */
export interface Breakdown {
  categories: unknown[]
  series: Series[]
}

const MAX_SERIES = 6

/** What one source measures: two of them may draw two fields of one result. */
export const yOf = ({ entry }: ChartSource, y: Axis): Axis => axisIfGiven(entry.y, 'from.y', 'series') ?? y

export const seriesLabel = ({ label }: ChartSource, own: Axis, fallback: string): string =>
  label || own.label || fallback

/**
 * Keeps the series in the order they were found, not by size: of eight, the first six stay, with a
 * note. Nothing is folded here.
 */
export function firstSeries<T>(series: readonly T[], notes: string[]): T[] {
  if (!series.length) refuse('No row has anything at `series.path`, so there is nothing to draw. Say so in words.')
  if (series.length > MAX_SERIES) notes.push(`Showing the first ${MAX_SERIES} of ${series.length} series.`)
  return series.slice(0, MAX_SERIES)
}

/** Series that lie within each row of one result. */
export function* nested(given: unknown, sources: readonly ChartSource[], x: string) {
  if (sources.length > 1)
    refuse('`series` splits one result. With several results, each `from` entry is a series already.')
  if (!isObject(given) || typeof given.path !== 'string')
    return refuse('`series` is { "path": "<nested>.buckets", "key": "key", "value": "doc_count" }.')
  checkKeys(given, ['path', 'key', 'value', 'label'], '`series`')
  const segments = checkPath(given.path, 'series.path')
  // A name that yields no path falls back to the usual field of a bucket.
  const fieldFrom = (name: 'key' | 'value', usual: string): string =>
    checkPath(given[name], `series.${name}`).join('.') || usual
  const [key, value] = [fieldFrom('key', 'key'), fieldFrom('value', 'doc_count')]
  const rows = rowsOf(sources[0]!)
  // Buckets sit under the name of their aggregation, so for "by_status.buckets" the first segment
  // finds how that aggregation was asked for, which `groupName` needs to name its buckets.
  const inner = aggregationAt(sourceAggregation(sources[0]!)?.aggs, segments[0])
  const places = new Map<unknown, number>()
  const labels: string[] = []
  /** What each row holds, by the place of its series. */
  const cells: Map<number, number | null>[] = []
  // If row 0 holds open and done, and row 1 holds done and new, the labels become open, done, new.
  // Row 1 then has values at places 1 and 2, and open reads as null there.
  for (const row of rows) {
    const buckets = walk(row, segments)
    if (!Array.isArray(buckets))
      return refuse(`\`series.path\` "${given.path}" is not a list in row ${cells.length + 1}.`)
    const values = new Map<number, number | null>()
    yield* each<unknown>(buckets, (bucket, j) => {
      const name = valueAt(bucket, key)
      const identity = keyOf(name)
      let place = places.get(identity)
      // `push` returns the new length, so one less is the place of the label just added.
      if (place === undefined) places.set(identity, (place = labels.push(groupName(sources[0]!, key, name, inner)) - 1))
      values.set(place, numberAt(bucket, value, 'series.value', j))
    })
    cells.push(values)
  }
  return {
    categories: yield* mapped(rows, (row) => valueAt(row, x)),
    series: labels.map((label, place): Series => ({ label, valueAt: (row) => cells[row]!.get(place) ?? null })),
    cells,
    value,
    label: typeof given.label === 'string' ? modelText(given.label, 'series.label', LABEL_CHARS) : '',
  }
}

/** Each source as a series, over the categories of all. */
export function* fromSources(sources: readonly ChartSource[], x: string, y: Axis): Steps<Breakdown> {
  const places = new Map<unknown, number>()
  const categories: unknown[] = []
  function placeOf(row: Fields): number {
    const name = valueAt(row, x)
    const identity = keyOf(name)
    // A category that an earlier row or source has brought keeps its place; a new one goes to the
    // end.
    const place = places.get(identity) ?? categories.push(name) - 1
    places.set(identity, place)
    return place
  }
  const series: Series[] = []
  for (const source of sources) {
    const own = yOf(source, y)
    const values = new Map<number, number | null>()
    // If one source names a category twice, the later row replaces the earlier value; they are not
    // added up.
    yield* each(rowsOf(source), (row, i) => void values.set(placeOf(row), numberAt(row, own.field, 'y', i)))
    series.push({
      label: seriesLabel(source, own, `Series ${series.length + 1}`),
      // Places that only other sources have filled are missing from this map and read as null,
      // which keeps a gap apart from a zero.
      valueAt: (place) => values.get(place) ?? null,
    })
  }
  return { categories, series }
}
