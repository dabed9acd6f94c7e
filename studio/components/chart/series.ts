import { listOf, valueAt, type Row } from '#components/format/row'
import { textOf } from '#libs/values'
import { numberIn } from './values'

/** A summary of some samples, as the cluster's statistics answer it. */
export interface StatsBucket extends Row {
  key: string | number
  key_as_string?: string
  total_sum?: { value?: number }
  total_avg?: { value?: number }
  total_max?: { value?: number }
  total_min?: { value?: number }
}

export interface StatsSeries {
  name?: string
  labels?: { host?: string; worker?: string }
  data: StatsBucket[]
}

/** One line of the chart: a point for every category, null where there is none. */
export interface Series {
  name: string
  data: (number | null)[]
}

/** How a series is read from rows. Paths are dotted, as "total_sum.value". */
export interface SeriesDescription {
  key: string
  name?: string
  /** The path of the row's label; the first description that has one sets the labels of all. */
  category_key?: string
  /** Turns a value that is there into the one that is drawn. */
  key_convert?: (value: unknown) => unknown
  /** The unit of the values; only the first description's counts. */
  y_key_suffix?: string
  y_key_prefix?: string
}

export interface ChartContent {
  series: Series[]
  categories: string[]
}

export const EMPTY: ChartContent = { series: [{ name: 'series', data: [] }], categories: [] }

export function contentOfRows(rows: readonly Row[], descriptions: readonly SeriesDescription[]): ChartContent {
  const labels = descriptions.find(({ category_key }) => category_key)?.category_key
  return {
    categories: labels ? rows.map((row) => textOf(valueAt(row, labels) ?? '')) : [],
    series: descriptions.map(({ key, name, key_convert = (value) => value }) => ({
      name: name ?? key,
      data: rows.map((row) => {
        const value = valueAt(row, key)
        return value === undefined || value === null ? null : numberIn(key_convert(value))
      }),
    })),
  }
}

/** The longest entry sets the categories; the others are laid under it by the keys of their buckets. */
export function contentOfBuckets(all: readonly (StatsSeries | null | undefined)[], path: string): ChartContent | null {
  const filled = all.filter((one): one is StatsSeries => listOf(one?.data).length > 0)
  if (filled.length === 0) return null
  const longest = filled.reduce((most, one) => (one.data.length > most.data.length ? one : most)).data
  return {
    categories: longest.map(({ key_as_string, key }) => textOf(key_as_string || (key ?? ''))),
    series: filled.map(({ name, labels, data }, i) => {
      const buckets = new Map(data.map((bucket) => [bucket.key, bucket]))
      return {
        name: name || labels?.worker || labels?.host || `Series ${i + 1}`,
        data: longest.map(({ key }) => numberIn(valueAt(buckets.get(key), path))),
      }
    }),
  }
}

/** The mean of the points that are there, to two decimals. */
export function meanOf({ data }: Series): number {
  const points = data.filter((point) => point !== null)
  const sum = points.reduce((total, point) => total + point, 0)
  return points.length ? Number((sum / points.length).toFixed(2)) : 0
}
