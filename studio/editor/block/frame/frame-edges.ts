/** The place and size of a frame, in canvas pixels. */
export interface FrameBox {
  readonly top: number
  readonly left: number
  readonly width: number
  readonly height: number
}

export type FrameEdge = keyof typeof EDGES

/** The edges that each handle of a frame pulls. */
const EDGES = {
  h: ['right'],
  v: ['bottom'],
  e: ['right', 'bottom'],
  th: ['left'],
  tv: ['top'],
  te: ['left', 'top'],
} as const

export const FRAME_EDGES = Object.keys(EDGES) as FrameEdge[]

/** The smallest width and height of a frame: below it the handles could not be told apart. */
const SMALLEST = 50

/** Pulls edges of a frame. The other edges stay in place. */
export function resizeBox({ top, left, width, height }: FrameBox, edge: FrameEdge, dx: number, dy: number): FrameBox {
  const pulled: readonly string[] = EDGES[edge]
  const size = (from: number, by: number) => Math.max(Math.min(from, SMALLEST), Math.round(from + by))
  const wide = pulled.includes('right') ? size(width, dx) : pulled.includes('left') ? size(width, -dx) : width
  const high = pulled.includes('bottom') ? size(height, dy) : pulled.includes('top') ? size(height, -dy) : height
  return {
    left: pulled.includes('left') ? left + width - wide : left,
    top: pulled.includes('top') ? top + height - high : top,
    width: wide,
    height: high,
  }
}
