import type { Camera } from '../canvas/camera'
import type { Point } from '../model/wire-path'

type View = Pick<Camera, 'view' | 'panViewX'>

/** What is left after so many halvings is less than a pixel. */
const STEPS = 12
/** What must be free beside a popup, in window pixels. */
const MARGIN = 30

/** Moves the view by a distance in window pixels: half of what is left in every frame, then the rest. */
export function glide(camera: View, { x, y }: Point, steps = STEPS): void {
  const part = steps > 1 && Math.abs(x) + Math.abs(y) > 2 ? 0.5 : 1
  camera.panViewX((x * part) / camera.view.zoom, (y * part) / camera.view.zoom)
  if (part < 1) requestAnimationFrame(() => glide(camera, { x: x * part, y: y * part }, steps - 1))
}

/** A popup opens on the right of its block: where the window ends too soon, the canvas makes room. */
export function panPopupIntoView(frame: Element, camera: View): void {
  const hidden = frame.getBoundingClientRect().right + MARGIN - innerWidth
  if (hidden > 0) glide(camera, { x: hidden, y: 0 })
}

interface Box {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** How far the view has to move so that a box lies within another. Where it is too large, its top left is seen. */
export function distanceInto(room: Box, box: Box): Point {
  const along = (low: number, high: number, from: number, to: number) =>
    low < from ? low - from : Math.min(low - from, Math.max(0, high - to))
  return { x: along(box.left, box.right, room.left, room.right), y: along(box.top, box.bottom, room.top, room.bottom) }
}
