import type { Camera } from '../canvas/camera'
import type { Canvas } from '../canvas/canvas'
import type { DrawnBlock } from '../canvas/scene'
import { far, type Point } from '../model/wire-path'

type View = Pick<Camera, 'view' | 'panViewX'>

/** What is left after so many halvings is less than a pixel. */
const STEPS = 12
/** What must be free beside a popup, in window pixels. */
const MARGIN = 20
/** The map's own distance from the window's corner, and some air. */
const MAP_MARGIN = 24

/** Moves the view by a distance in window pixels: half of what is left in every frame, then the rest. */
export function glide(camera: View, { x, y }: Point, steps = STEPS): void {
  if (!x && !y) return
  const part = steps > 1 && Math.abs(x) + Math.abs(y) > 2 ? 0.5 : 1
  camera.panViewX((x * part) / camera.view.zoom, (y * part) / camera.view.zoom)
  if (part < 1) requestAnimationFrame(() => glide(camera, { x: x * part, y: y * part }, steps - 1))
}

/** What the canvas has moved for open popups since it stood at `from`. */
const moved = new WeakMap<View, { from: View['view']; way: Point }>()

/** How far the view has to move until an element of the canvas is seen. */
function wayTo(element: Element, margin = 0): Point {
  const canvas = element.closest('.canvas')!.getBoundingClientRect()
  const { left, top, right, bottom } = element.getBoundingClientRect()
  const { x, y } = canvas
  return wayIntoView(canvas, { left: left - x, top: top - y, right: right - x + margin, bottom: bottom - y })
}

export const bringElementIntoView = (element: Element, camera: View): void => glide(camera, wayTo(element))

/** A popup opens on the right of its block: where the window ends too soon, the canvas makes room. */
export function panPopupIntoView(frame: Element, camera: View): void {
  if (!frame.closest('.canvas')) return
  const way = wayTo(frame, MARGIN)
  const before = moved.get(camera) ?? { from: camera.view, way: { x: 0, y: 0 } }
  moved.set(camera, { ...before, way: { x: before.way.x + way.x, y: before.way.y + way.y } })
  glide(camera, way)
}

/** Once they are closed it moves back, unless it has been moved to another place since. */
export function panBack(camera: View): void {
  const made = moved.get(camera)
  if (!made) return
  moved.delete(camera)
  const { from, way } = made
  const { x, y, zoom } = camera.view
  const isThere = zoom === from.zoom && far({ x: from.x - way.x, y: from.y - way.y }, { x, y }) < 2
  if (isThere) glide(camera, { x: -way.x, y: -way.y })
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

/** Between the bars around the canvas, beside the explorer, and not under the map, in window pixels. */
export function wayIntoView(canvas: Pick<DOMRect, 'width' | 'height'>, box: Box): Point {
  const { height } = canvas
  const width = canvas.width - (document.querySelector('.explorer:not(.is-closed)')?.clientWidth ?? 0)
  const below = document.querySelector('.bp-draft-bar, .layout-bar') ? 116 : 70
  const room = { left: 10, top: 30, right: width - 10, bottom: height - below }
  const way = distanceInto(room, box)
  const map = document.querySelector('.bp-minimap')?.getBoundingClientRect()
  const right = width - (map?.width ?? 0) - MAP_MARGIN
  const isHidden = box.right - way.x > right && box.bottom - way.y > height - (map?.height ?? 0) - MAP_MARGIN
  return isHidden ? distanceInto({ ...room, right }, box) : way
}

/** The view goes only as far as it must. */
export function bringIntoView({ camera, stage }: Pick<Canvas, 'camera' | 'stage'>, { x, y, shape }: DrawnBlock): void {
  const { view } = camera
  const [left, top] = [view.x + x * view.zoom, view.y + y * view.zoom]
  const box = { left, top, right: left + shape.width * view.zoom, bottom: top + shape.height * view.zoom }
  glide(camera, wayIntoView(stage.size, box))
}
