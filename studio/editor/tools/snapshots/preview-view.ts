import { beginOf } from '#libs/letters'
import { isObject } from '#libs/values'
import {
  blockHeight,
  blockLeft,
  blockTop,
  blockWidth,
  isGroupBlock,
  type CanvasTransform,
} from '../../canvas/renderer/transform'
import type { ActionRecord } from '../../model/records'
import type { Point } from '../../model/wire-path'

/** Zoom and pan of the fitted picture. The pan is in window pixels. */
export interface PreviewView {
  readonly zoom: number
  readonly panX: number
  readonly panY: number
}

export interface StageSize {
  readonly width: number
  readonly height: number
}

export const FITTED: PreviewView = { zoom: 1, panX: 0, panY: 0 }

/** The picture's transform. It is zoomed about the middle of the stage. */
export const transformOf = (fit: CanvasTransform, { zoom, panX, panY }: PreviewView, { width, height }: StageSize) => ({
  ...fit,
  scale: fit.scale * zoom,
  offX: fit.offX * zoom + (width / 2) * (1 - zoom) + panX,
  offY: fit.offY * zoom + (height / 2) * (1 - zoom) + panY,
})

/** Zooms so that the point under the pointer stays in its place. */
export function zoomedAt(view: PreviewView, to: number, { x, y }: Point, { width, height }: StageSize): PreviewView {
  const zoom = Math.max(0.2, Math.min(to, 12))
  const panned = (at: number, pan: number) => at - ((at - pan) * zoom) / view.zoom
  return { zoom, panX: panned(x - width / 2, view.panX), panY: panned(y - height / 2, view.panY) }
}

/** The topmost block at a point of the canvas. Frames lie under all others. */
export function actionAt(actions: readonly ActionRecord[], { x, y }: Point): ActionRecord | null {
  let found: ActionRecord | null = null
  for (const action of actions) {
    if (!action.position) continue
    const [left, top] = [blockLeft(action), blockTop(action)]
    if (x < left || y < top || x > left + blockWidth(action) || y > top + blockHeight(action)) continue
    if (!found || isGroupBlock(found) || !isGroupBlock(action)) found = action
  }
  return found
}

const TELLING = ['name', 'value', 'default_value', 'blueprint_title', 'event', 'redis_key']

export function actionDetail(action: ActionRecord): string {
  const detail = TELLING.map((field) => action[field]).find(Boolean) ?? ''
  return isObject(detail) ? '' : beginOf(String(detail), 80)
}
