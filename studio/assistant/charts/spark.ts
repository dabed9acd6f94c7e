// The small line beside a figure.

import type { ChartPlots } from '#libs/assistant/chart-plots'
import { formatChartValue } from './formats'

export const SPARK_HEIGHT = 48
const EDGE = 5

export function laySpark(plot: ChartPlots['number'], width: number) {
  // Points with a missing or non-finite value are dropped, so the line runs straight across them.
  const points = (plot.trend ?? []).filter((point): point is [number, number] => Number.isFinite(point[1]))
  if (points.length < 2) return null

  const figure = formatChartValue(plot.value, plot.format, plot.currency)
  const room = width || 320
  const isBelow = Boolean(plot.compare)
  // Beside the figure, the line gets what 20 pixels a character leave: five characters in 320 give
  // 320 - 124 = 196.
  const length = isBelow
    ? Math.max(120, room)
    : Math.round(Math.max(80, Math.min(220, room - (figure.length * 20 + 24))))

  const [first, last] = [points[0]![0], points.at(-1)![0]]
  const values = points.map(([, value]) => value)
  const least = values.reduce((low, value) => Math.min(low, value))
  const most = values.reduce((high, value) => Math.max(high, value))
  // The points must be in order of time. The lower bounds on both divisors prevent a division by
  // zero: equal values all lie at the bottom, at 43.
  const places = points.map(([at, value]) => ({
    x: EDGE + ((at - first) / Math.max(1, last - first)) * (length - 2 * EDGE),
    y: EDGE + (1 - (value - least) / Math.max(1e-9, most - least)) * (SPARK_HEIGHT - 2 * EDGE),
  }))
  const line = places.map(({ x, y }) => `${x.toFixed(1)} ${y.toFixed(1)}`).join('L')
  return { width: length, points, places, line: `M${line}` }
}
