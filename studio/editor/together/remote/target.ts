import { clampZoom, FIT_PADDING, MAX_ZOOM } from '#core/blueprints/canvas-control'
import { isObject } from '#libs/values'
import type { Box } from '../../canvas/scene'
import type { Point } from '../../model/wire-path'

/** The blocks that a command is about. */
export type CanvasTarget =
  | { readonly kind: 'all'; readonly guids: readonly string[] }
  | { readonly kind: 'guids'; readonly guids: readonly string[] }
  | { readonly kind: 'flow'; readonly flow: string; readonly guids: readonly string[] }

export interface Size {
  readonly width: number
  readonly height: number
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

export function normalizeTarget(target: unknown): CanvasTarget {
  if (typeof target === 'string') return { kind: 'guids', guids: [target] }
  if (Array.isArray(target)) return { kind: 'guids', guids: target.filter(isText) }
  const { guids, guid, flow } = isObject(target) ? target : {}
  if (Array.isArray(guids) && guids.length) return { kind: 'guids', guids: guids.filter(isText) }
  if (isText(guid)) return { kind: 'guids', guids: [guid] }
  return isText(flow) ? { kind: 'flow', flow, guids: [] } : { kind: 'all', guids: [] }
}

const numberOr = (value: unknown, otherwise: number): number => (Number.isFinite(value) ? (value as number) : otherwise)

/** The zoom at which a box fills the viewport, with padding on each side. The box is in canvas pixels. */
export function fitScale(box: Box, viewport: Size, options: { padding?: unknown; maxScale?: unknown } = {}): number {
  const room = 1 - 2 * numberOr(options.padding, FIT_PADDING)
  const scale = Math.min(
    (viewport.width * room) / (box.right - box.left),
    (viewport.height * room) / (box.bottom - box.top),
  )
  return Math.min(clampZoom(scale) ?? MAX_ZOOM, clampZoom(options.maxScale) ?? MAX_ZOOM)
}

/** The zoom of a command, and the point that stays in place: by default the middle of the viewport. */
export function resolveZoom(payload: unknown, viewport: Size): { scale: number; origin: Point } | null {
  if (!isObject(payload)) return null
  const scale = clampZoom(Number(payload.scale))
  const { x, y, X, Y } = isObject(payload.origin) ? payload.origin : {}
  const origin = { x: Number(x ?? X), y: Number(y ?? Y) }
  const isPoint = Number.isFinite(origin.x) && Number.isFinite(origin.y)
  const middle = { x: Math.round(viewport.width / 2), y: Math.round(viewport.height / 2) }
  return scale === null ? null : { scale, origin: isPoint ? origin : middle }
}
