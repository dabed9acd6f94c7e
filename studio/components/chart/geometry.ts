// Positions on a chart, in pixels from its upper left corner.

export interface Plot {
  left: number
  right: number
  top: number
  bottom: number
}

export interface Scale {
  low: number
  high: number
  ticks: number[]
}

/** One point of a line, and the lower edge of the area below it. */
export interface Point {
  x: number
  y: number
  base: number
}

const MOST_LABELS = 8
const STEPS = [1, 2, 2.5, 4, 5, 10]

/**
 * A value axis from zero, with three to six round numbers on it. It ends at a round number when the highest value comes
 * near one. Bytes are round in powers of 1024, and counts have whole numbers only.
 */
export function scaleFor(values: readonly number[], of?: 'bytes' | 'counts'): Scale {
  const highest = values.reduce((most, value) => Math.max(most, value), 0)
  const lowest = values.reduce((least, value) => Math.min(least, value), 0)
  const range = highest - lowest || 4
  const unit = of === 'bytes' ? 1024 ** Math.floor(Math.log2(range) / 10) : 1
  const power = unit * 10 ** Math.max(Math.floor(Math.log10(range / 4 / unit)), of === 'counts' ? 0 : -Infinity)
  const steps = STEPS.map((one) => one * power).filter((one) => of !== 'counts' || Number.isInteger(one))
  const step = steps.find((one) => one >= (range / 4) * 0.999)!
  const low = Math.floor(lowest / step) * step
  const top = lowest + range
  const next = Math.ceil(top / step) * step
  const high = next - top < range * 0.15 ? next : top + range * 0.04
  const count = Math.floor((high - low) / step + 1e-9)
  const ticks = Array.from({ length: count + 1 }, (_, i) => Number((low + i * step).toPrecision(12)))
  return { low, high, ticks }
}

/**
 * A value axis around the values, with three to six round numbers on it. `low` and `high` set its ends. All numbers are
 * multiples of `least`, so that they can be written exactly.
 */
export function scaleAround(
  values: readonly number[],
  { low, high, least = 0 }: Partial<Scale> & { least?: number },
): Scale {
  const lowest = low ?? Math.min(...values, high ?? Infinity)
  const highest = Math.max(high ?? Math.max(...values), lowest)
  // Averages of one value may differ in their last digit.
  const isFlat = highest - lowest <= least * 1e-6
  const range = isFlat ? 4 * least || 1 : highest - lowest
  const power = 10 ** Math.floor(Math.log10(range / 4))
  const isExact = (one: number) => !least || Math.abs(one / least - Math.round(one / least)) < 1e-9
  const steps = STEPS.map((one) => one * power).filter(isExact)
  const step = steps.find((one) => one >= (range / 4) * 0.999) ?? least
  // Values that never change are drawn in the middle.
  const margin = isFlat ? step : 0
  const bottom = low ?? Math.floor((lowest - margin) / step + 1e-9) * step
  const top = high ?? Math.ceil((highest + margin) / step - 1e-9) * step
  const first = Math.ceil(bottom / step - 1e-9)
  const count = Math.floor(top / step + 1e-9) - first
  const ticks = Array.from({ length: count + 1 }, (_, i) => Number(((first + i) * step).toPrecision(12)))
  return { low: bottom, high: top, ticks }
}

/** The axis that many small charts share: from zero to the next round number, with one line between. */
export function sheetScale(highest: number): Scale {
  const power = 10 ** Math.floor(Math.log10(highest || 1))
  const high = power * STEPS.find((one) => one * power >= highest)!
  return { low: 0, high, ticks: [0, high / 2, high] }
}

export const xOf = (index: number, count: number, { left, right }: Plot): number =>
  count > 1 ? left + (index * (right - left)) / (count - 1) : (left + right) / 2

export const yOf = (value: number, { low, high }: Scale, { top, bottom }: Plot): number =>
  bottom - ((value - low) / (high - low)) * (bottom - top)

/** The plot between the middles of the first and the last column, for bars. */
export function betweenColumns(plot: Plot, count: number): Plot {
  const half = (plot.right - plot.left) / count / 2
  return { ...plot, left: plot.left + half, right: plot.right - half }
}

/** The index of the category nearest to a position. */
export function indexAt(x: number, count: number, { left, right }: Plot): number {
  if (count < 2) return 0
  const index = Math.round(((x - left) / (right - left)) * (count - 1))
  return Math.min(Math.max(index, 0), count - 1)
}

/**
 * The indexes of the categories whose labels have room beside each other: every n-th, with the rest left over on both
 * sides. With `hasRoomBelow` the last category is always one of them.
 */
export function labelled(categories: readonly string[], { left, right }: Plot, hasRoomBelow = false): number[] {
  const widest = categories.reduce((most, { length }) => Math.max(most, length), 0) * 6.5 + 24
  const apart = (widest * (categories.length - 1)) / (right - left || 1)
  const begins = [...categories.keys()].filter((index) => categories[index] !== categories[index - 1])
  // Hours may be labelled by their day. Each day then has its label where it begins.
  if (begins.length < categories.length) {
    const hasRoom = (index: number, next = Infinity) => next - index >= apart
    return begins.reduceRight<number[]>((shown, index) => (hasRoom(index, shown[0]) ? [index, ...shown] : shown), [])
  }
  const every = Math.max(1, Math.ceil(apart), hasRoomBelow ? Math.ceil(categories.length / MOST_LABELS) : 0)
  const spare = (categories.length - 1) % every
  const first = hasRoomBelow ? spare : Math.floor(spare / 2)
  return [...categories.keys()].filter((index) => index % every === first)
}

/** Stacks the series on each other. A gap has no height. */
export function stack(series: readonly (number | null)[][]): { value: number | null; base: number }[][] {
  const heights: number[] = []
  return series.map((data) =>
    data.map((value, i) => {
      const base = heights[i] ?? 0
      heights[i] = base + (value ?? 0)
      return { value: value === null ? null : heights[i], base }
    }),
  )
}

/** Splits a line at its gaps. */
export function partsOf(points: readonly (Point | null)[]): Point[][] {
  const parts: Point[][] = [[]]
  for (const point of points) {
    if (point) parts.at(-1)!.push(point)
    else parts.push([])
  }
  return parts.filter((part) => part.length > 0)
}

const place = (x: number, y: number) => `${x.toFixed(1)} ${y.toFixed(1)}`

/** A smooth line through the points that never swings above or below them. Points that stand close need no curve. */
function curve(points: readonly { x: number; y: number }[]): string {
  const isDense = points.length > 1 && Math.abs(points[1]!.x - points[0]!.x) < 6
  if (isDense) return points.map(({ x, y }) => place(x, y)).join('L')
  const slope = (i: number) => (points[i + 1]!.y - points[i]!.y) / (points[i + 1]!.x - points[i]!.x)
  const tangents = points.map((_, i) => {
    if (points.length < 2) return 0
    if (i === 0 || i === points.length - 1) return slope(Math.max(0, i - 1))
    const [before, after] = [slope(i - 1), slope(i)]
    return before * after > 0 ? (2 * before * after) / (before + after) : 0
  })
  return points
    .map(({ x, y }, i) => {
      if (i === 0) return place(x, y)
      const from = points[i - 1]!
      const third = (x - from.x) / 3
      const leaving = place(from.x + third, from.y + third * tangents[i - 1]!)
      return `C${leaving} ${place(x - third, y - third * tangents[i]!)} ${place(x, y)}`
    })
    .join('')
}

/** A stepped line, and the area below it. Each value stands until the next one, the last until `end`. */
export function stepsOf(points: readonly Point[], end: number): { line: string; area: string } {
  const [first, last] = [points[0], points.at(-1)]
  if (!first || !last) return { line: '', area: '' }
  const rest = points.slice(1).map(({ x, y }) => `H${x.toFixed(1)}V${y.toFixed(1)}`)
  const line = `M${place(first.x, first.y)}${rest.join('')}H${Math.max(end, last.x).toFixed(1)}`
  return { line, area: `${line}V${last.base.toFixed(1)}H${first.x.toFixed(1)}Z` }
}

/**
 * A line, and the area below it. A single point becomes a dot: a line without length still has its round ends. Only
 * below stacked series the lower edge is a curve too.
 */
export function pathsOf(parts: readonly Point[][]): { line: string; area: string } {
  const curves = parts.map(curve)
  return {
    line: parts.map((part, i) => `M${curves[i]}${part.length === 1 ? 'h0' : ''}`).join(''),
    area: parts.map((part, i) => (part.length === 1 ? '' : `M${curves[i]}L${lowerEdge(part)}Z`)).join(''),
  }
}

function lowerEdge(part: readonly Point[]): string {
  const [first, last] = [part[0]!, part.at(-1)!]
  if (part.every(({ base }) => base === first.base))
    return `${last.x.toFixed(1)} ${last.base.toFixed(1)}H${first.x.toFixed(1)}`
  return curve(part.toReversed().map(({ x, base }) => ({ x, y: base })))
}

/** A bar that is round at its upper end. */
export function columnPath(middle: number, width: number, top: number, bottom: number): string {
  const height = bottom - top
  if (height <= 0) return ''
  const round = Math.min(3, height, width / 2)
  const [x, side, end] = [middle - width / 2, height - round, width - 2 * round].map((part) => part.toFixed(1))
  const r = round.toFixed(1)
  return `M${x} ${bottom}v-${side}q0 -${r} ${r} -${r}h${end}q${r} 0 ${r} ${r}v${side}z`
}
