import { paintInStrength, type Brush } from '../../canvas/paint'
import { boxOf, unionRect, type DrawnBlock } from '../../canvas/scene'
import { blockColor, type TypeColors } from '#core/blueprints/block-colors'
import { frameFill } from '../../model/colors'
import type { Point } from '../../model/wire-path'
import type { MapSize } from '../../canvas/map-size'

/** A canvas point p stands at x + p * scale on the map. */
export interface MapView extends Point {
  readonly scale: number
}

/** Space around the blocks, in canvas pixels. */
const MARGIN = 30

/** Fits all blocks into the middle of the map. Null if there are none. */
export function fitMap(blocks: readonly DrawnBlock[], { w, h }: MapSize): MapView | null {
  const box = unionRect(blocks.map(boxOf))
  if (!box) return null
  const { left, top, right, bottom } = box
  const scale = Math.min(w / (right - left + 2 * MARGIN), h / (bottom - top + 2 * MARGIN))
  return { scale, x: (w - (left + right) * scale) / 2, y: (h - (top + bottom) * scale) / 2 }
}

const GRAY = 'rgba(128, 145, 167, 0.2)'

export const paintMap = (brush: Brush, blocks: readonly DrawnBlock[], view: MapView, colors: TypeColors): void =>
  paintInStrength(brush, blocks, (alike) => paintAlike(brush, alike, view, colors))

/** Paints frames and then blocks, each in its colour from afar. All blocks of one colour are painted at once. */
function paintAlike(brush: Brush, blocks: readonly DrawnBlock[], view: MapView, colors: TypeColors): void {
  const { scale } = view
  const trace = ({ x, y, shape }: DrawnBlock) => {
    const [width, height] = [Math.max(1, shape.width * scale), Math.max(1, shape.height * scale)]
    const place = [view.x + x * scale, view.y + y * scale, width, height] as const
    // Smaller blocks have no round corners: they could not be seen, and take long to draw.
    if (width > 6) brush.roundRect(...place, 1)
    else brush.rect(...place)
  }
  const fill = (color: string, some: readonly DrawnBlock[]) => {
    brush.fillStyle = color
    brush.beginPath()
    some.forEach(trace)
    brush.fill()
  }
  const kinds = new Map<string, DrawnBlock[]>()
  for (const block of blocks) {
    const { record } = block
    if (record.type === 'group') {
      fill(frameFill(record.color, colors) || GRAY, [block])
      continue
    }
    const color = blockColor(record, colors)
    const same = kinds.get(color)
    if (same) same.push(block)
    else kinds.set(color, [block])
  }
  for (const [color, same] of kinds) fill(`rgb(${color})`, same)
}
