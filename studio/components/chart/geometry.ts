// Where things stand on a chart, in pixels from its upper left corner.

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

const STEPS = [1, 2, 2.5, 4, 5, 10]

/**
 * A value axis from zero, with three to six round numbers on it. It ends at one when the highest value comes near.
 * Bytes are round in powers of 1024.
 */
export function scaleFor(values: readonly number[], isBytes = false): Scale {
  const highest = values.reduce((most, value) => Math.max(most, value), 0)
  const lowest = values.reduce((least, value) => Math.min(least, value), 0)
  const range = highest - lowest || 4
  const unit = isBytes ? 1024 ** Math.floor(Math.log2(range) / 10) : 1
  const power = unit * 10 ** Math.floor(Math.log10(range / 4 / unit))
  const step = power * STEPS.find((one) => one * power >= (range / 4) * 0.999)!
  const low = Math.floor(lowest / step) * step
  const top = lowest + range
  const next = Math.ceil(top / step) * step
  const high = next - top < range * 0.15 ? next : top + range * 0.04
  const count = Math.floor((high - low) / step + 1e-9)
  const ticks = Array.from({ length: count + 1 }, (_, i) => Number((low + i * step).toPrecision(12)))
  return { low, high, ticks }
}

export const xOf = (index: number, count: number, { left, right }: Plot): number =>
  count > 1 ? left + (index * (right - left)) / (count - 1) : (left + right) / 2

export const yOf = (value: number, { low, high }: Scale, { top, bottom }: Plot): number =>
  bottom - ((value - low) / (high - low)) * (bottom - top)

/** The category nearest to a place. */
export function indexAt(x: number, count: number, { left, right }: Plot): number {
  const index = Math.round(((x - left) / (right - left)) * (count - 1))
  return Math.min(Math.max(index, 0), count - 1)
}

/** The categories whose labels have room beside each other: every n-th, with what is left over on both sides. */
export function labelled(categories: readonly string[], { left, right }: Plot): number[] {
  const widest = categories.reduce((most, { length }) => Math.max(most, length), 0) * 6.5 + 24
  const every = Math.max(1, Math.ceil((widest * (categories.length - 1)) / (right - left)))
  const first = Math.floor(((categories.length - 1) % every) / 2)
  return [...categories.keys()].filter((index) => index % every === first)
}

/** Stacked series stand on each other; a gap counts as nothing there. */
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

/** The parts of a line between its gaps. */
export function partsOf(points: readonly (Point | null)[]): Point[][] {
  const parts: Point[][] = [[]]
  for (const point of points) {
    if (point) parts.at(-1)!.push(point)
    else parts.push([])
  }
  return parts.filter((part) => part.length > 0)
}

/** A smooth line through the points that never swings above or below them. */
function curve(points: readonly { x: number; y: number }[]): string {
  const slope = (i: number) => (points[i + 1]!.y - points[i]!.y) / (points[i + 1]!.x - points[i]!.x)
  const tangents = points.map((_, i) => {
    if (points.length < 2) return 0
    if (i === 0 || i === points.length - 1) return slope(Math.max(0, i - 1))
    const [before, after] = [slope(i - 1), slope(i)]
    return before * after > 0 ? (2 * before * after) / (before + after) : 0
  })
  const at = (x: number, y: number) => `${x.toFixed(1)} ${y.toFixed(1)}`
  return points
    .map(({ x, y }, i) => {
      if (i === 0) return at(x, y)
      const from = points[i - 1]!
      const third = (x - from.x) / 3
      const leaving = at(from.x + third, from.y + third * tangents[i - 1]!)
      return `C${leaving} ${at(x - third, y - third * tangents[i]!)} ${at(x, y)}`
    })
    .join('')
}

/** A single point becomes a dot: a line without length still has its round ends. */
export const linePath = (parts: readonly Point[][]): string =>
  parts.map((part) => `M${curve(part)}${part.length === 1 ? 'h0' : ''}`).join('')

export const areaPath = (parts: readonly Point[][]): string =>
  parts
    .filter((part) => part.length > 1)
    .map((part) => `M${curve(part)}L${curve(part.toReversed().map(({ x, base }) => ({ x, y: base })))}Z`)
    .join('')
