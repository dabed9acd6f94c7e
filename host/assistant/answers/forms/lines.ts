/*
 * Draws lines and areas: points along time or along plain numbers. The x values decide which of
 * the two it is, and all lines of a chart must agree. Lines come either from a breakdown within
 * one result or from one result each; both end up as a list of x values with a lookup by row
 * index, so cutting, sorting and the table are the same for both. The helpers for reading and
 * cutting points also serve the trend of a single figure.
 */
import type { ChartColumn } from '#libs/assistant/charts'
import { intervalOf, zoneOf } from '../facts'
import { allTimes, toMs } from '../moments'
import { axis, formatOf, leastOf, numberAt, rowsOf, valueAt, valueColumn, type Fields } from '../reading'
import { each, mapped, type Steps } from '../steps'
import type { Builder } from '../types'
import { refuse } from '../words'
import { firstSeries, nested, seriesLabel, yOf } from './series'

/** Of a whole chart. */
export const MAX_POINTS = 1200

type XType = 'time' | 'number'
type Point = [x: number, y: number | null]

/** Where the rows' points stand: all at times, or all at plain numbers. */
export function* readXs(rows: readonly Fields[], field: string, form: string): Steps<{ xType: XType; xs: unknown[] }> {
  const values = yield* mapped(rows, (row) => valueAt(row, field))
  // Moments are tried first because they can be numbers too: bucket keys in milliseconds would
  // pass the second test and lose their dates.
  if (allTimes(values)) return { xType: 'time', xs: yield* mapped(values, toMs) }
  if (values.every((value) => typeof value === 'number')) return { xType: 'number', xs: values }
  return refuse(`A ${form} needs moments or numbers at \`x.field\` "${field}". Use bars for categories.`)
}

export const ysOf = (rows: readonly Fields[], field: string): Steps<(number | null)[]> =>
  mapped(rows, (row, i) => numberAt(row, field, 'y', i))

/** The latest points of a line, in their order, and how many there are in all. A value at no x is no point. */
export function* latest(
  xs: readonly unknown[],
  yAt: (i: number) => number | null,
  room: number,
): Steps<{ points: Point[]; count: number }> {
  // The threshold drops most early points before the sort. Points that share its x may still be
  // too many, so the slice makes the final cut; sorting first makes it take the latest. `count`
  // covers every numeric x, so 500 points in a room of 400 give 400 points and a count of 500.
  const least = yield* leastOf(xs, room)
  const points: Point[] = []
  let count = 0
  yield* each(xs, (x, i) => {
    if (typeof x !== 'number') return
    count++
    if (x >= least) points.push([x, yAt(i)])
  })
  return { points: points.toSorted(([a], [b]) => a - b).slice(-room), count }
}

/** How a table shows the x of points. */
export const xColumn = (xType: XType, label: string, time: 'time' | 'date'): ChartColumn =>
  xType === 'time' ? { label: label || 'Time', format: time } : { label: label || 'X', format: 'number' }

/**
 * Here buckets can differ by the hour, or the rows are in no known interval, so the table shows
 * the time and not just the date.
 */
const FINE_INTERVALS = [null, 'minute', 'hour']

const overTime = (form: 'line' | 'area'): Builder =>
  function* (args, sources) {
    const [x, y] = [axis(args.x, 'x', form), axis(args.y, 'y', form)]
    const shown = formatOf(args)
    const source = sources[0]!
    const { xType, xs } = yield* readXs(rowsOf(source), x.field, form)
    const notes: string[] = []

    const all: { label: string; xs: unknown[]; yAt: (i: number) => number | null }[] = []
    if (args.series !== undefined) {
      const split = yield* nested(args.series, sources, x.field)
      for (const { label, valueAt: yAt } of firstSeries(split.series, notes)) all.push({ label, xs, yAt })
    } else
      for (const one of sources) {
        const own = yOf(one, y)
        const rows = rowsOf(one)
        // The first result's x values were read above to settle the kind of x, so they are used
        // again here.
        const read = one === source ? { xType, xs } : yield* readXs(rows, x.field, form)
        if (read.xType !== xType) refuse(`One ${form} has one kind of x: moments or numbers, not both.`)
        const label = seriesLabel(one, own, sources.length > 1 ? `Series ${all.length + 1}` : 'Value')
        const ys = yield* ysOf(rows, own.field)
        all.push({ label, xs: read.xs, yAt: (i) => ys[i]! })
      }

    // The limit is for the chart as a whole: three lines get 400 points each, and a short line
    // does not pass its spare room on.
    const room = Math.floor(MAX_POINTS / all.length)
    const series: { label: string; points: Point[] }[] = []
    for (const { label, xs, yAt } of all) {
      const { points, count } = yield* latest(xs, yAt, room)
      if (count > room) notes.push(`Showing the latest ${room} of ${count} points.`)
      series.push({ label, points })
    }

    const table = new Map<number, (number | null)[]>()
    for (const [n, one] of series.entries())
      for (const [at, value] of one.points) {
        // Lines are joined by x. A row starts with null for each line, so a line without a point
        // there leaves its cell empty; two points of one line at the same x share a cell, and the
        // later one stays.
        const row = table.get(at) ?? series.map(() => null)
        row[n] = value
        table.set(at, row)
      }
    const interval = intervalOf(source)
    const timeZone = zoneOf(source.record)
    return {
      plot: {
        xType,
        interval,
        series,
        xLabel: x.label,
        yLabel: y.label,
        ...(timeZone !== null && { timeZone }),
        ...shown,
      },
      table: {
        columns: [
          xColumn(xType, x.label, FINE_INTERVALS.includes(interval) ? 'time' : 'date'),
          ...series.map(({ label }) => valueColumn(label, shown)),
        ],
        rows: [...table].toSorted(([a], [b]) => a - b).map(([at, values]) => [at, ...values]),
      },
      notes,
    }
  }

/**
 * Both forms share one builder and differ in the word used in argument checks and refusals.
 */
export const line = overTime('line')
export const area = overTime('area')
