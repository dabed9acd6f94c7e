// Where the lines of a chart run, in pixels from the drawing's upper left corner.

import type { LinePlot } from '#libs/assistant/chart-plots'
import { partsOf } from '#components/chart/geometry'
import { dateTimeText, dayKey, formatChartAxis, formatChartValue, guessInterval, tickText } from './formats'
import { figureWidth, niceScale, pickTicks, seriesColor } from './scales'

export const HEIGHT = 190
export const TOP = 10
/**
 * The scale's lowest value lands here, at 168, and its highest at TOP.
 */
export const FLOOR = HEIGHT - 22
/** From the end of a line to its printed value. */
const BESIDE_DOT = 9

const place = ({ x, y }: { x: number; y: number }) => `${x.toFixed(1)} ${y.toFixed(1)}`

/**
 * All series share one x range and one value scale. The scale's labels and the printed last value
 * set the margins first, since `x` and `y` depend on the width that remains; ticks, lines and
 * areas are then placed through those two functions.
 */
export function layLines(plot: LinePlot, width: number) {
  const { series, format, currency, timeZone: zone } = plot
  const isTime = plot.xType === 'time'
  const axisLabel = (value: number) => formatChartAxis(value, format, currency)

  // Series may have different x values, so they are merged without duplicates. The order matters:
  // the range, `guessInterval` and `pickTicks` all rely on it.
  const xs = [...new Set(series.flatMap(({ points }) => points.map(([x]) => x)))].toSorted((a, b) => a - b)
  const [first = 0, last = 0] = [xs[0], xs.at(-1)]
  const values = series.flatMap(({ points }) => points.flatMap(([, y]) => y ?? []))
  // Starting from 0 keeps zero within the range and gives a plot without values a range too.
  const lowest = values.reduce((least, y) => Math.min(least, y), 0)
  const highest = values.reduce((most, y) => Math.max(most, y), 0)
  const scale = niceScale(lowest, highest, 4)

  const interval = plot.interval ?? guessInterval(xs)
  const isByClock = interval === 'minute' || interval === 'hour'
  const acrossDays = isTime && isByClock && xs.length > 1 && dayKey(first, zone) !== dayKey(last, zone)

  // Missing values at the end are passed over; a series without any value has no end.
  const ends = series.map(({ points }) => points.findLast(([, y]) => y !== null && y !== undefined))
  const end = series.length === 1 && ends[0] ? formatChartValue(ends[0][1], format, currency) : ''
  const left = Math.round(Math.max(0, ...scale.ticks.map((tick) => axisLabel(tick).length)) * 6.2 + 12)
  // The last value is printed beside a single line. A long one gets the room that it needs.
  const right =
    series.length === 1
      ? Math.max(Math.min(72, Math.round(end.length * 6.8 + 16)), Math.ceil(BESIDE_DOT + figureWidth(end)))
      : 12
  const plotWidth = Math.max(1, width - left - right)

  // A single x stands in the middle, as its range of 0 would make the division fail.
  const x = (value: number) => left + (xs.length === 1 ? 0.5 : (value - first) / (last - first)) * plotWidth
  // Pixels grow downwards, so larger values get a smaller y. On a scale from 0 to 10, 5 lands at
  // 168 - 0.5 * 158 = 89.
  const y = (value: number) => FLOOR - ((value - scale.min) / (scale.max - scale.min)) * (FLOOR - TOP)

  // At least two are asked for, because `pickTicks` divides by the count less one. Labels that
  // also name the day get more room.
  const ticks = pickTicks(xs, Math.max(2, Math.floor(plotWidth / (acrossDays ? 84 : 78))))
  // The outer labels run inwards from their ticks, so they do not stick out past the plot's sides.
  const anchorOf = (i: number) =>
    ticks.length === 1 ? 'middle' : i === 0 ? 'start' : i === ticks.length - 1 ? 'end' : 'middle'

  return {
    xs,
    left,
    right: left + plotWidth,
    x,
    y,
    places: xs.map(x),
    yTicks: scale.ticks.map((value) => ({ value, y: y(value), text: axisLabel(value) })),
    xTicks: ticks.map((value, i) => ({
      x: x(value),
      text: isTime ? tickText(value, interval, acrossDays, zone) : formatChartAxis(value),
      anchor: anchorOf(i),
    })),
    titleOf: (value: number) =>
      isTime ? dateTimeText(value, isByClock ? 'time' : 'date', zone) : formatChartAxis(value),
    lines: series.map(({ points }, i) => {
      // Areas close on the zero line rather than on the floor, so those of negative values hang
      // below it.
      const base = y(0)
      const parts = partsOf(
        points.map(([at, value]) => (value === null || value === undefined ? null : { x: x(at), y: y(value), base })),
      )
      const lines = parts.map((part) => part.map(place).join('L'))
      const [at, value] = ends[i] ?? []
      // The points are reversed for `valueAt` because a Map keeps the last entry of a key: where
      // an x occurs twice, its first value counts.
      return {
        color: seriesColor(i),
        line: lines.map((line) => `M${line}`).join(''),
        area: parts.map((part, n) => `M${place({ x: part[0]!.x, y: base })}L${lines[n]}V${base.toFixed(1)}Z`).join(''),
        end: at === undefined ? null : { x: x(at), y: y(value!), text: end },
        valueAt: new Map(points.toReversed()),
      }
    }),
  }
}
