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
  /** Converts a value before it is drawn. It gets no missing values. */
  key_convert?: (value: unknown) => unknown
  /** The unit of the values; only the first description's counts. */
  y_key_suffix?: string
  y_key_prefix?: string
}

export interface ChartContent {
  series: Series[]
  categories: string[]
}

const COLORS = 7
export const chartColor = (index: number): string => `var(--chart-${(index % COLORS) + 1})`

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

type Entries = readonly (StatsSeries | null | undefined)[]

export const filledOf = (all: Entries): StatsSeries[] =>
  all.filter((one): one is StatsSeries => listOf(one?.data).length > 0)

export const nameOf = ({ name, labels }: StatsSeries, index: number): string =>
  name || labels?.worker || labels?.host || `Series ${index + 1}`

/** Reads series from statistics, with their values placed by key. Without `categories` the longest entry sets them. */
export function contentOfBuckets(all: Entries, path: string, categories?: readonly StatsBucket[]): ChartContent | null {
  const filled = filledOf(all)
  if (filled.length === 0) return null
  const under = categories ?? longestOf(filled)
  return {
    categories: under.map(({ key_as_string, key }) => textOf(key_as_string || (key ?? ''))),
    series: filled.map((one, i) => {
      const buckets = new Map(one.data.map((bucket) => [bucket.key, bucket]))
      return { name: nameOf(one, i), data: under.map(({ key }) => numberIn(valueAt(buckets.get(key), path))) }
    }),
  }
}

export const longestOf = (filled: readonly StatsSeries[]): readonly StatsBucket[] =>
  filled.reduce<readonly StatsBucket[]>((most, { data }) => (data.length > most.length ? data : most), [])

/** The mean of the points that are there, to two decimals. */
export function meanOf({ data }: Series): number {
  const points = data.filter((point) => point !== null)
  const sum = points.reduce((total, point) => total + point, 0)
  return points.length ? Number((sum / points.length).toFixed(2)) : 0
}

const DAY_MINUTES = 1440

/** The bucket with which a day begins, where the labels only say days. */
function dayStart(buckets: readonly StatsBucket[]): StatsBucket | undefined {
  const steps = buckets.map(({ key }, i) => (i ? Number(key) - Number(buckets[i - 1]!.key) : Infinity))
  const step = Math.min(...steps)
  return buckets.find(({ key_as_string: day }, i) => steps[i] === step && day !== buckets[i - 1]?.key_as_string)
}

/** Names a clock, as "UTC+1", where it differs from another one. Both are in minutes ahead of UTC. */
export function clockBeside(other: number, ahead: number): string {
  if (ahead === other) return ''
  const [hours, minutes] = [Math.floor(Math.abs(ahead) / 60), Math.abs(ahead) % 60]
  return ahead === 0 ? 'UTC' : `UTC${ahead < 0 ? '−' : '+'}${hours}${minutes ? `:${minutes}` : ''}`
}

/** The time zone in which the cluster wrote these labels; empty if it is this machine's. */
export function foreignClock(buckets: readonly StatsBucket[]): string {
  const [, hour, minute = 0] = /^(\d\d)(?::(\d\d))?$/.exec(textOf(buckets[0]?.key_as_string)) ?? []
  const start = new Date(Number((hour ? buckets[0] : dayStart(buckets))?.key))
  if (Number.isNaN(start.getTime())) return ''

  // Time zones are between ten hours behind UTC and fourteen ahead.
  const wrapped = (minutes: number) => ((minutes + 600 + 2 * DAY_MINUTES) % DAY_MINUTES) - 600
  const ahead = wrapped(60 * Number(hour ?? 0) + Number(minute) - 60 * start.getUTCHours() - start.getUTCMinutes())
  return clockBeside(wrapped(-start.getTimezoneOffset()), ahead)
}
