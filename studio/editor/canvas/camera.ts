import { clampZoom } from '#core/blueprints/canvas-control'
import { createListeners } from '../ground/listeners'
import { CENTER_POINT } from '../model/records'
import type { Point } from '../model/wire-path'

/** The camera as it is stored, linked to and sent to whoever follows it. */
export interface ViewPosition {
  blueprintOffsetX: number
  blueprintOffsetY: number
  zoomOriginX: number
  zoomOriginY: number
  zoomOffsetX: number
  zoomOffsetY: number
  zoomScale: number
  lastZoomX: number
  lastZoomY: number
  xBlueprint: number
  yBlueprint: number
}

/** A canvas point p stands at x + p * zoom in the canvas element. */
export interface View extends Point {
  readonly zoom: number
}

/** How the view changed. A jump shows another place; zooming and panning go on from what is seen. */
export type CameraMove = 'zooming' | 'panning' | 'jumping'

const START: Readonly<ViewPosition> = {
  blueprintOffsetX: CENTER_POINT,
  blueprintOffsetY: CENTER_POINT,
  zoomOriginX: 0,
  zoomOriginY: 0,
  zoomOffsetX: 0,
  zoomOffsetY: 0,
  zoomScale: 1,
  lastZoomX: 0,
  lastZoomY: 0,
  xBlueprint: 0,
  yBlueprint: 0,
}

/** Window points are those of the canvas element: (0, 0) is its top left corner. Nothing here is reactive. */
export function createCamera() {
  let at: ViewPosition = { ...START }
  let view = viewOf(at)
  const moved = createListeners<[view: View, how: CameraMove]>()

  function move(to: Partial<ViewPosition>, how: CameraMove = 'jumping'): void {
    at = { ...at, ...to }
    view = viewOf(at)
    moved.tell(view, how)
  }

  /** Zooms so that the canvas point under the anchor stays there. */
  function zoomTo(scale: number, { x, y }: Point): void {
    const zoomScale = clampZoom(scale) ?? at.zoomScale
    const xBlueprint = at.xBlueprint + (x - at.lastZoomX) / at.zoomScale
    const yBlueprint = at.yBlueprint + (y - at.lastZoomY) / at.zoomScale
    const [zoomOriginX, zoomOriginY] = [Math.round(xBlueprint), Math.round(yBlueprint)]
    const zoomOffsetX = Math.round((x - xBlueprint) / zoomScale)
    const zoomOffsetY = Math.round((y - yBlueprint) / zoomScale)
    const origin = { zoomOriginX, zoomOriginY, zoomOffsetX, zoomOffsetY }
    move({ zoomScale, xBlueprint, yBlueprint, lastZoomX: x, lastZoomY: y, ...origin }, 'zooming')
  }

  return {
    get view(): View {
      return view
    },
    zoomTo,
    /** Rounded: ten steps from 100 % have to lead to 50 % exactly, since other rules hold below. */
    zoomBy: (change: number, anchor: Point) => zoomTo(Number((at.zoomScale + change).toFixed(6)), anchor),

    /** Pans by a distance in canvas pixels. */
    panViewX: (dx = 0, dy = 0) =>
      move({ blueprintOffsetX: at.blueprintOffsetX + dx, blueprintOffsetY: at.blueprintOffsetY + dy }, 'panning'),

    /** Puts a canvas point at a point of the canvas element. */
    show(point: Point, place: Point, scale = 1): void {
      move({ ...START, zoomScale: clampZoom(scale) ?? 1 })
      const dx = point.x - (place.x - view.x) / view.zoom
      const dy = point.y - (place.y - view.y) / view.zoom
      move({ blueprintOffsetX: at.blueprintOffsetX + dx, blueprintOffsetY: at.blueprintOffsetY + dy })
    },

    toCanvas: ({ x, y }: Point): Point => ({ x: (x - view.x) / view.zoom, y: (y - view.y) / view.zoom }),

    reset: () => move(START),
    getPosition: (): ViewPosition => ({ ...at }),
    /** Moves to a stored position. Fields that it lacks keep their values. */
    applyPosition: (position: Partial<ViewPosition>) => move(position),
    onMove: moved.add,
  }
}

export type Camera = ReturnType<typeof createCamera>

function viewOf(at: ViewPosition): View {
  const { zoomScale: zoom } = at
  // The canvas stands on whole window pixels, or texts blur.
  const place = (offset: number, pan: number, origin: number) =>
    origin + Math.round((offset - pan) * zoom) - origin * zoom
  return {
    zoom,
    x: place(at.zoomOffsetX, at.blueprintOffsetX, Math.round(at.zoomOriginX)),
    y: place(at.zoomOffsetY, at.blueprintOffsetY, Math.round(at.zoomOriginY)),
  }
}

/** Reads a position from a link, the browser's storage or another window: finite numbers within the zoom's limits. */
export function readViewPosition(source: Record<string, unknown>): Partial<ViewPosition> {
  const numbers = Object.keys(START).flatMap((field) => {
    const value = source[field]
    const number = typeof value === 'string' && value.trim() ? Number(value) : value
    if (!Number.isFinite(number)) return []
    return [[field, field === 'zoomScale' ? clampZoom(number) : number]]
  })
  return Object.fromEntries(numbers)
}
