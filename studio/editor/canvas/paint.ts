import { type TypeColors } from '#core/blueprints/block-colors'
import { pinColor } from '../model/colors'
import { traceWire } from '../model/wire-path'
import { lineEnds, type DrawnBlock, type DrawnLine } from './scene'

export type Brush = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

/** Below this zoom a wire is a straight line. */
const PLAIN = 0.2
/** Width of the thinnest wires, in window pixels. From a whole pixel on, lines take the browser five times as long. */
export const HAIR = 0.99

const FAINT = 0.3
/** The opacity of a block. A removed one stays in sight, faint, until the removal is saved. */
export const strengthOf = ({ record }: DrawnBlock): number => (record.is_removed ? FAINT : 1)

export function paintInStrength(
  brush: Brush,
  blocks: readonly DrawnBlock[],
  paint: (alike: readonly DrawnBlock[]) => void,
): void {
  const faint = blocks.filter(({ record }) => record.is_removed)
  if (!faint.length) return paint(blocks)
  paint(blocks.filter(({ record }) => !record.is_removed))
  brush.globalAlpha = FAINT
  paint(faint)
  brush.globalAlpha = 1
}

/** Paints wires. Thin ones of a colour are one stroke; wide ones would take five times as long that way. */
export function paintLines(
  brush: Brush,
  lines: Iterable<DrawnLine>,
  zoom: number,
  colors: TypeColors,
  isThin = false,
): void {
  const byType = new Map<string, DrawnLine[]>()
  for (const line of lines) {
    const same = byType.get(line.type)
    if (same) same.push(line)
    else byType.set(line.type, [line])
  }
  for (const [type, same] of byType) {
    brush.strokeStyle = `rgba(${pinColor(type, colors)}, 0.8)`
    brush.lineWidth = Math.max(isThin ? 1.5 : type === 'flow' && zoom >= PLAIN ? 6 : 2, HAIR / zoom)
    const isWide = brush.lineWidth * zoom > 1
    brush.beginPath()
    for (const line of same) {
      const [from, to] = lineEnds(line)
      if (isWide) brush.beginPath()
      if (zoom >= PLAIN) traceWire(brush, from, to)
      else {
        brush.moveTo(from.x, from.y)
        brush.lineTo(to.x, to.y)
      }
      if (isWide) brush.stroke()
    }
    if (!isWide) brush.stroke()
  }
}
