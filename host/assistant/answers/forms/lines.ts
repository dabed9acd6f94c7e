import type { ChartColumn } from '#libs/assistant/charts'
import { intervalOf, zoneOf } from '../facts'
import { allTimes, toMs } from '../moments'
import { axis, formatOf, leastOf, numberAt, rowsOf, valueAt, valueColumn, type Fields } from '../reading'
import type { Builder } from '../types'
import { refuse } from '../words'
import { firstSeries, nested, seriesLabel, yOf } from './series'

/** Of a whole chart. */
export const MAX_POINTS = 1200

type XType = 'time' | 'number'
type Point = [x: number, y: number | null]

/** Where the rows' points stand: all at times, or all at plain numbers. */
export function readXs(rows: readonly Fields[], field: string, form: string): { xType: XType; xs: unknown[] } {
  const values = rows.map((row) => valueAt(row, field))
  if (allTimes(values)) return { xType: 'time', xs: values.map(toMs) }
  if (values.every((value) => typeof value === 'number')) return { xType: 'number', xs: values }
  return refuse(`A ${form} needs moments or numbers at \`x.field\` "${field}". Use bars for categories.`)
}

export const ysOf = (rows: readonly Fields[], field: string): (number | null)[] =>
  rows.map((row, i) => numberAt(row, field, 'y', i))

/** The latest points of a line, in their order, and how many there are in all. A value at no x is no point. */
export function latest(
  xs: readonly unknown[],
  yAt: (i: number) => number | null,
  room: number,
): { points: Point[]; count: number } {
  const least = leastOf(xs, room)
  const points: Point[] = []
  let count = 0
  xs.forEach((x, i) => {
    if (typeof x !== 'number') return
    count++
    if (x >= least) points.push([x, yAt(i)])
  })
  return { points: points.toSorted(([a], [b]) => a - b).slice(-room), count }
}

/** How a table shows the x of points. */
export const xColumn = (xType: XType, label: string, time: 'time' | 'date'): ChartColumn =>
  xType === 'time' ? { label: label || 'Time', format: time } : { label: label || 'X', format: 'number' }

const FINE_INTERVALS = [null, 'minute', 'hour']

const overTime =
  (form: 'line' | 'area'): Builder =>
  (args, sources) => {
    const [x, y] = [axis(args.x, 'x', form), axis(args.y, 'y', form)]
    const shown = formatOf(args)
    const source = sources[0]!
    const { xType, xs } = readXs(rowsOf(source), x.field, form)
    const notes: string[] = []

    const split = () =>
      firstSeries(nested(args.series, sources, x.field).series, notes).map(({ label, valueAt: yAt }) => ({
        label,
        xs,
        yAt,
      }))
    const each = () =>
      sources.map((one, n) => {
        const own = yOf(one, y)
        const rows = rowsOf(one)
        const read = one === source ? { xType, xs } : readXs(rows, x.field, form)
        if (read.xType !== xType) refuse(`One ${form} has one kind of x: moments or numbers, not both.`)
        const label = seriesLabel(one, own, sources.length > 1 ? `Series ${n + 1}` : 'Value')
        const ys = ysOf(rows, own.field)
        return { label, xs: read.xs, yAt: (i: number) => ys[i]! }
      })

    const all = args.series === undefined ? each() : split()
    const room = Math.floor(MAX_POINTS / all.length)
    const series = all.map(({ label, xs, yAt }) => {
      const { points, count } = latest(xs, yAt, room)
      if (count > room) notes.push(`Showing the latest ${room} of ${count} points.`)
      return { label, points }
    })

    const table = new Map<number, (number | null)[]>()
    for (const [n, one] of series.entries())
      for (const [at, value] of one.points) {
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

export const line = overTime('line')
export const area = overTime('area')
