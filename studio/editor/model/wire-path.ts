export interface Point {
  readonly x: number
  readonly y: number
}

/** The distance of two points on the axis on which they lie further apart. */
export const far = (one: Point, other: Point): number => Math.max(Math.abs(one.x - other.x), Math.abs(one.y - other.y))

/** Length of the short straight piece at both ends. */
const STUB = 5
const REACH = 100

/** Where a wire that runs back to the left turns: the height there, and that of the curve's handle. */
function turn({ x: sx, y: sy }: Point, { x: tx, y: ty }: Point): { middle: number; handle: number } | null {
  if (sx + STUB <= tx - STUB || sy === ty) return null
  const up = ty < sy
  const height = Math.abs(ty - sy)
  const middle = (sy + ty - (up ? 10 : 35)) / 2
  const isFlat = height < (up ? 250 : 200) && sx - tx >= REACH
  return { middle, handle: isFlat ? middle : middle + (sy - ty) / 4 }
}

/** The wire as an SVG path. */
export function getConnectedCurve(from: Point, to: Point): string {
  const { x: sx, y: sy } = from
  const { x: tx, y: ty } = to
  const back = turn(from, to)
  const half = (sx + tx) / 2
  const curve = back
    ? ['M', sx, sy, 'C', sx + REACH, sy, sx + REACH, back.handle, half, back.middle, 'S', tx - REACH, ty, tx, ty]
    : ['M', sx + STUB, sy, 'C', half, sy, half, ty, tx - STUB, ty]
  return ['M', sx, sy, 'H', sx + STUB, ...curve, 'M', tx - STUB, ty, 'H', tx].join(' ')
}

export type Pen = Pick<CanvasRenderingContext2D, 'moveTo' | 'lineTo' | 'bezierCurveTo'>

/** Draws the same wire with a pen, which saves making and reading a text in every frame. */
export function traceWire(pen: Pen, from: Point, to: Point): void {
  const { x: sx, y: sy } = from
  const { x: tx, y: ty } = to
  const back = turn(from, to)
  const half = (sx + tx) / 2
  pen.moveTo(sx, sy)
  if (back) {
    const { middle, handle } = back
    pen.bezierCurveTo(sx + REACH, sy, sx + REACH, handle, half, middle)
    pen.bezierCurveTo(2 * half - sx - REACH, 2 * middle - handle, tx - REACH, ty, tx, ty)
  } else {
    pen.lineTo(sx + STUB, sy)
    pen.bezierCurveTo(half, sy, half, ty, tx - STUB, ty)
    pen.lineTo(tx, ty)
  }
}
