import type { ActionRecord } from '../../model/records'
import type { Point } from '../../model/wire-path'

/** How canvas pixels lie on a drawing surface: (`ox`, `oy`) is drawn at (`offX`, `offY`). */
export interface CanvasTransform {
  readonly ox: number
  readonly oy: number
  /** Surface pixels per canvas pixel. */
  readonly scale: number
  readonly offX: number
  readonly offY: number
  /** The size of the fitted area, in canvas pixels. */
  readonly worldW?: number
  readonly worldH?: number
}

/** A list of blocks, or a map that holds them. */
export type BlockCollection = Iterable<ActionRecord> | ReadonlyMap<string, ActionRecord>

export const blocksOf = (blocks: BlockCollection): ActionRecord[] =>
  blocks instanceof Map ? [...blocks.values()] : [...(blocks as Iterable<ActionRecord>)]

export const blockLeft = ({ position }: ActionRecord): number => position?.[1] ?? 0
export const blockTop = ({ position }: ActionRecord): number => position?.[0] ?? 0
export const blockWidth = ({ width, placeholder_width }: ActionRecord): number =>
  width || Number(placeholder_width) || 260
export const blockHeight = ({ height, placeholder_height }: ActionRecord): number =>
  height || Number(placeholder_height) || 80
export const isGroupBlock = ({ type }: ActionRecord): boolean => type === 'group'

export const worldToScreen = ({ ox, oy, scale, offX, offY }: CanvasTransform, x: number, y: number): Point => ({
  x: offX + (x - ox) * scale,
  y: offY + (y - oy) * scale,
})

export const screenToWorld = ({ ox, oy, scale, offX, offY }: CanvasTransform, x: number, y: number): Point => ({
  x: (x - offX) / scale + ox,
  y: (y - offY) / scale + oy,
})

/** Fits all blocks into the middle of a surface of this size; a single one is enlarged. Null if there are no blocks. */
export function fitCanvasTransform(
  blocks: BlockCollection,
  width: number,
  height: number,
  { margin = 30 }: { margin?: number } = {},
): CanvasTransform | null {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const block of blocksOf(blocks)) {
    if (!block.position) continue
    left = Math.min(left, blockLeft(block))
    top = Math.min(top, blockTop(block))
    right = Math.max(right, blockLeft(block) + blockWidth(block))
    bottom = Math.max(bottom, blockTop(block) + blockHeight(block))
  }
  if (left === Infinity) return null
  const [worldW, worldH] = [right - left + 2 * margin, bottom - top + 2 * margin]
  const scale = Math.min(width / worldW, height / worldH)
  const [offX, offY] = [(width - worldW * scale) / 2, (height - worldH * scale) / 2]
  return { ox: left - margin, oy: top - margin, scale, offX, offY, worldW, worldH }
}
