import type { MapSize } from '../../canvas/map-size'

export interface ViewBox {
  readonly x: number
  readonly y: number
  readonly w: number
  readonly h: number
}

/** The smallest size of the marked part, so that it isn't lost from sight. */
const LEAST = 6
const EASE = 0.3
const SETTLED = 0.25

/** The part of the box that lies on the map. */
export function clipped(box: ViewBox, { w, h }: MapSize): ViewBox {
  const [x, y] = [Math.max(0, box.x), Math.max(0, box.y)]
  const [right, bottom] = [Math.min(w, box.x + box.w), Math.min(h, box.y + box.h)]
  return { x, y, w: Math.max(LEAST, right - x), h: Math.max(LEAST, bottom - y) }
}

/** Moves the box by one frame's step towards its goal. */
export function eased(from: ViewBox, to: ViewBox): ViewBox {
  const step = (a: number, b: number) => (Math.abs(b - a) < SETTLED ? b : a + (b - a) * EASE)
  return { x: step(from.x, to.x), y: step(from.y, to.y), w: step(from.w, to.w), h: step(from.h, to.h) }
}
