import { isObject } from '#libs/values'

/** The events that the editor's canvas listens for. */
export const CanvasEvents = Object.freeze({
  FOCUS_ACTION: 'blueprint:focus-action',
  SET_ZOOM: 'blueprint:set-zoom',
  PAN: 'blueprint:pan',
  FIT: 'blueprint:fit',
  SELECT: 'blueprint:select',
})

export const MIN_ZOOM = 0.05
export const MAX_ZOOM = 1
/** The part of the viewport that a fit keeps free on each side. */
export const FIT_PADDING = 0.1

export interface Box {
  left: number
  top: number
  width: number
  height: number
}
export interface Point {
  x: number
  y: number
}
export interface Delta {
  dx: number
  dy: number
}

export function clampZoom(value: unknown): number | null {
  return Number.isFinite(value) ? Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, value as number)) : null
}

/** The way that the target has to move to be centred in the viewport. */
export function centerDelta({ target, viewport }: { target: Box | null; viewport: Box | null }): Delta | null {
  if (!target || !viewport) return null
  return {
    dx: viewport.left + viewport.width / 2 - (target.left + target.width / 2),
    dy: viewport.top + viewport.height / 2 - (target.top + target.height / 2),
  }
}

/** Converts a distance on the screen into one on the canvas. */
export function scaleDelta({ dx, dy, scale }: Delta & { scale: unknown }): Delta | null {
  return typeof scale === 'number' && scale > 0 ? { dx: dx / scale, dy: dy / scale } : null
}

export function resolvePanPoint(point: unknown, offset: unknown): Point | null {
  if (!isObject(point)) return null
  const to = { x: Number(point.x), y: Number(point.y) }
  if (!Number.isFinite(to.x) || !Number.isFinite(to.y)) return null
  if (point.absolute === true || !isObject(offset)) return to
  return { x: Number(offset.x) + to.x, y: Number(offset.y) + to.y }
}

/** A command names its blocks by one guid, a list of guids or a record; none means all of them. */
export function canvasTargetPayload(target: unknown): object {
  if (typeof target === 'string') return { guid: target }
  if (Array.isArray(target)) return { guids: target }
  return isObject(target) ? target : {}
}
