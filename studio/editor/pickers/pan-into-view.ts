import type { Camera, View } from '../canvas/camera'
import type { Canvas } from '../canvas/canvas'
import type { DrawnBlock } from '../canvas/scene'
import { far, type Point } from '../model/wire-path'

type Mover = Pick<Camera, 'view' | 'panViewX' | 'onMove'>

/** What is left after so many halvings is less than a pixel. */
const STEPS = 12
/** What must be free beside a popup, in window pixels. */
const MARGIN = 20
/** The map's own distance from the window's corner, and some air. */
const MAP_MARGIN = 24

/** What is left of the way on which a view is. */
interface Way extends Point {
  readonly steps: number
  readonly end: () => void
}

const ways = new WeakMap<Mover, Way>()

/** Moves the view by a distance in window pixels, beyond what is left of the last one: half of it in every frame, then the rest. */
export function glide(camera: Mover, { x, y }: Point): void {
  if (!x && !y) return
  const left = ways.get(camera)
  if (left) return void ways.set(camera, { ...left, x: left.x + x, y: left.y + y, steps: STEPS })
  // A zoom or a jump takes the view elsewhere.
  const forget = camera.onMove((_, how) => how === 'panning' || end())
  const end = () => {
    forget()
    ways.delete(camera)
  }
  ways.set(camera, { x, y, steps: STEPS, end })
  goOn(camera, end)
}

function goOn(camera: Mover, end: () => void): void {
  const left = ways.get(camera)
  // Another way may have begun since.
  if (left?.end !== end) return
  const { x, y, steps } = left
  const { zoom } = camera.view
  const part = steps > 1 && Math.abs(x) + Math.abs(y) > 2 ? 0.5 : 1
  camera.panViewX((x * part) / zoom, (y * part) / zoom)
  if (part === 1) return end()
  ways.set(camera, { x: x * part, y: y * part, steps: steps - 1, end })
  requestAnimationFrame(() => goOn(camera, end))
}

/** What the view will be once it has arrived. */
export function goalOf(camera: Mover): View {
  const { x, y, zoom } = camera.view
  const left = ways.get(camera)
  return { x: x - (left?.x ?? 0), y: y - (left?.y ?? 0), zoom }
}

/** Nobody has moved the view to another place. */
export function goesTo(camera: Mover, { x, y, zoom }: View): boolean {
  const goal = goalOf(camera)
  return goal.zoom === zoom && far(goal, { x, y }) < 2
}

/** What the canvas has moved for open popups since it stood at `from`. */
const moved = new WeakMap<Mover, { from: View; way: Point }>()

/** How far the view has to move until an element of the canvas is seen. */
function wayTo(element: Element, camera: Mover, margin = 0): Point {
  const canvas = element.closest('.canvas')?.getBoundingClientRect()
  // It shows the view of the last frame.
  const drawn = element.closest('.canvas-layers, .blueprint-template')?.getBoundingClientRect()
  if (!canvas || !drawn) return { x: 0, y: 0 }
  const goal = goalOf(camera)
  const { left, top, right, bottom } = element.getBoundingClientRect()
  const [x, y] = [goal.x - drawn.x, goal.y - drawn.y]
  return wayIntoView(canvas, { left: left + x, top: top + y, right: right + x + margin, bottom: bottom + y })
}

export const bringElementIntoView = (element: Element, camera: Mover): void => glide(camera, wayTo(element, camera))

/** A popup opens on the right of its block: where the window ends too soon, the canvas makes room. */
export function panPopupIntoView(frame: Element, camera: Mover): void {
  const way = wayTo(frame, camera, MARGIN)
  if (!way.x && !way.y) return
  const before = moved.get(camera) ?? { from: goalOf(camera), way: { x: 0, y: 0 } }
  moved.set(camera, { ...before, way: { x: before.way.x + way.x, y: before.way.y + way.y } })
  glide(camera, way)
}

/** Once they are closed it moves back, unless it has been moved to another place since. */
export function panBack(camera: Mover): void {
  const made = moved.get(camera)
  if (!made) return
  moved.delete(camera)
  const { from, way } = made
  const isThere = goesTo(camera, { ...from, x: from.x - way.x, y: from.y - way.y })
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
  const goal = goalOf(camera)
  const [left, top] = [goal.x + x * goal.zoom, goal.y + y * goal.zoom]
  const box = { left, top, right: left + shape.width * goal.zoom, bottom: top + shape.height * goal.zoom }
  glide(camera, wayIntoView(stage.size, box))
}
