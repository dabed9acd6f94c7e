import type { Camera, View } from '../canvas/camera'
import type { Canvas } from '../canvas/canvas'
import { MAP_MARGIN } from '../canvas/map-size'
import type { DrawnBlock } from '../canvas/scene'
import { far, type Point } from '../model/wire-path'

type Mover = Pick<Camera, 'view' | 'panViewX' | 'onMove'>

/** After this many halvings less than a pixel is left. */
const STEPS = 12
/** Free space beside a popup, in window pixels. */
const MARGIN = 20

/** The rest of the way that a view still has to go. */
interface Way extends Point {
  readonly steps: number
  readonly end: () => void
}

const ways = new WeakMap<Mover, Way>()

/** Moves the view by window pixels: half of the way in every frame, then the rest. It adds to a way under way. */
export function glide(camera: Mover, { x, y }: Point): void {
  if (!x && !y) return
  const left = ways.get(camera)
  if (left) return void ways.set(camera, { ...left, x: left.x + x, y: left.y + y, steps: STEPS })
  // A zoom or a jump takes the view elsewhere, and so ends the way.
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
  // The way has ended, and another may have begun since.
  if (left?.end !== end) return
  const { x, y, steps } = left
  const { zoom } = camera.view
  const part = steps > 1 && Math.abs(x) + Math.abs(y) > 2 ? 0.5 : 1
  camera.panViewX((x * part) / zoom, (y * part) / zoom)
  if (part === 1) return end()
  ways.set(camera, { x: x * part, y: y * part, steps: steps - 1, end })
  requestAnimationFrame(() => goOn(camera, end))
}

/** The view as it will be at the end of its way. */
export function goalOf(camera: Mover): View {
  const { x, y, zoom } = camera.view
  const left = ways.get(camera)
  return { x: x - (left?.x ?? 0), y: y - (left?.y ?? 0), zoom }
}

/** Whether the view is there, or on its way there. If not, somebody has moved it to another place. */
export function goesTo(camera: Mover, { x, y, zoom }: View): boolean {
  const goal = goalOf(camera)
  return goal.zoom === zoom && far(goal, { x, y }) < 2
}

/** How far the canvas was moved for open popups, since it stood at `from`. */
const moved = new WeakMap<Mover, { from: View; way: Point }>()

/** How far the view has to move until an element of the canvas is seen. */
function wayTo(element: Element, camera: Mover, margin = 0): Point {
  const canvas = element.closest('.canvas')?.getBoundingClientRect()
  // The element that holds the blocks. It stands where the last frame has drawn it, which may differ from the camera.
  const drawn = element.closest('.canvas-layers, .blueprint-template')?.getBoundingClientRect()
  if (!canvas || !drawn) return { x: 0, y: 0 }
  const goal = goalOf(camera)
  const { left, top, right, bottom } = element.getBoundingClientRect()
  const [x, y] = [goal.x - drawn.x, goal.y - drawn.y]
  return wayIntoView(canvas, { left: left + x, top: top + y, right: right + x + margin, bottom: bottom + y })
}

export const bringElementIntoView = (element: Element, camera: Mover): void => glide(camera, wayTo(element, camera))

/** Moves the canvas if a popup doesn't fit into the window: popups open on the right of their blocks. */
export function panPopupIntoView(frame: Element, camera: Mover): void {
  const way = wayTo(frame, camera, MARGIN)
  if (!way.x && !way.y) return
  const before = moved.get(camera) ?? { from: goalOf(camera), way: { x: 0, y: 0 } }
  moved.set(camera, { ...before, way: { x: before.way.x + way.x, y: before.way.y + way.y } })
  glide(camera, way)
}

/** Moves the canvas back when its popups are closed, unless somebody has moved it to another place since. */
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

/** How far the view has to move so that a box lies within another. Of a larger box the top left corner is seen. */
export function distanceInto(room: Box, box: Box): Point {
  const along = (low: number, high: number, from: number, to: number) =>
    low < from ? low - from : Math.min(low - from, Math.max(0, high - to))
  return { x: along(box.left, box.right, room.left, room.right), y: along(box.top, box.bottom, room.top, room.bottom) }
}

/** How far the view has to move until a box is free of bars, explorer and map. In window pixels. */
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

/** Brings a block into view, by no more than the needed distance. */
export function bringIntoView({ camera, stage }: Pick<Canvas, 'camera' | 'stage'>, { x, y, shape }: DrawnBlock): void {
  const goal = goalOf(camera)
  const [left, top] = [goal.x + x * goal.zoom, goal.y + y * goal.zoom]
  const box = { left, top, right: left + shape.width * goal.zoom, bottom: top + shape.height * goal.zoom }
  glide(camera, wayIntoView(stage.size, box))
}
