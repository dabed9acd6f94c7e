import { roomWidth } from '#core/window/room'
import type { Canvas } from '../../canvas/canvas'
import type { Point } from '../../model/wire-path'

export interface EdgeScrollOptions {
  camera: Pick<Canvas['camera'], 'panViewX'>
  pointer: Pick<Canvas['pointer'], 'last' | 'onMove'>
  /** Whether the operator drags a block, a rubber band or a wire. */
  isDragging(): boolean
}

/** Speed in canvas pixels per millisecond. */
const SPEED = 2.5
/** Width of the zone at the left edge, where the menu is. A pointer that leaves there moves the view left. */
const LEFT_ZONE = 260

export interface Size {
  readonly width: number
  readonly height: number
}

/** The direction in which the view moves for a pointer that has left the window. Null while it is inside. */
export function edgeOf({ x, y }: Point, { width, height }: Size): Point | null {
  if (x > 0 && y > 0 && x < width - 1 && y < height - 1) return null
  if (y <= 0) return { x: 0, y: -1 }
  if (x <= LEFT_ZONE) return { x: -1, y: 0 }
  return x >= width - 1 ? { x: 1, y: 0 } : { x: 0, y: 1 }
}

/** Moves the canvas when something is dragged over the edge of the window. */
export function createEdgeScroll({ camera, pointer, isDragging }: EdgeScrollOptions): () => void {
  let frame = 0
  let before = 0

  function edge(): Point | null {
    const event = pointer.last?.event
    return event && isDragging()
      ? edgeOf({ x: event.clientX, y: event.clientY }, { width: roomWidth(), height: innerHeight })
      : null
  }

  function scroll(now: number): void {
    const way = edge()
    frame = way ? requestAnimationFrame(scroll) : 0
    if (!way) return
    const distance = Math.min(now - before, 50) * SPEED
    before = now
    camera.panViewX(way.x * distance, way.y * distance)
    // The canvas has moved under the resting pointer, so a move is reported: what is dragged has to follow.
    const { event } = pointer.last!
    event.target?.dispatchEvent(new PointerEvent('pointermove', event))
  }

  const stop = pointer.onMove(() => {
    if (frame || !edge()) return
    before = performance.now()
    frame = requestAnimationFrame(scroll)
  })
  return () => {
    stop()
    cancelAnimationFrame(frame)
  }
}
