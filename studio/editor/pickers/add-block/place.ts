import { isFrame } from '../../canvas/paint-blocks'
import type { DrawnBlock, Scene } from '../../canvas/scene'
import type { Point } from '../../model/wire-path'
import type { Flow } from './add-block'

/** The largest size of the picker, in pixels. */
export const PICKER = { width: 480, height: 510 }
const INSET = { x: PICKER.width / 2, y: 150 }
/** Space between the picker and the block from which it was opened. */
const GAP = 24

/**
 * Where the new block will stand, in pixels from the picker's top left corner. Chosen so that the picker covers no part
 * of the block that the new one follows.
 */
export function insetOf({ end, at }: Pick<Flow, 'end' | 'at'>, from: DrawnBlock | undefined, scale = 1): Point {
  if (!from) return INSET
  const [left, right] = [from.x, from.x + from.shape.width]
  const [top, bottom] = [from.y, from.y + from.shape.height]
  const corner = { x: at.x - INSET.x * scale, y: at.y - INSET.y * scale }
  const isBeside = corner.x >= right || corner.x + PICKER.width * scale <= left
  if (isBeside || corner.y >= bottom || corner.y + PICKER.height * scale <= top) return INSET
  const isAfter = end ? end.method === 'out' : at.x > (left + right) / 2
  const free = isAfter ? right + GAP : left - GAP - PICKER.width * scale
  return { x: (at.x - free) / scale, y: INSET.y }
}

/** The place of a picker at this zoom of the canvas, in the operator's window or that of a colleague who sees it. */
export function placeOf(flow: Pick<Flow, 'end' | 'at' | 'beside'>, blocks: Scene['blocks'], zoom: number) {
  const from = blocks.get(flow.beside)
  // The picker stays readable on a canvas seen from afar.
  const scale = Math.max(1, 0.8 / zoom)
  const inset = insetOf(flow, from && isFrame(from) ? undefined : from, scale)
  const style = {
    left: `${flow.at.x - inset.x}px`,
    top: `${flow.at.y - inset.y}px`,
    scale,
    transformOrigin: `${inset.x}px ${inset.y}px`,
  }
  return { inset, scale, style }
}
