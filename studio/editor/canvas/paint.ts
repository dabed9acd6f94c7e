import { headHeight } from '../model/block-shape'
import { blockColor, frameFill, pinColor, type TypeColors } from '../model/colors'
import { traceWire } from '../model/wire-path'
import { lineEnds, type DrawnBlock, type DrawnLine } from './scene'

export type Brush = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

/** Below this zoom a wire is a straight line, and blocks carry no text. */
const PLAIN = 0.2

/** All wires of a colour and width in one stroke. */
export function paintLines(brush: Brush, lines: Iterable<DrawnLine>, zoom: number, colors: TypeColors): void {
  const byType = new Map<string, DrawnLine[]>()
  for (const line of lines) {
    const same = byType.get(line.type)
    if (same) same.push(line)
    else byType.set(line.type, [line])
  }
  for (const [type, same] of byType) {
    brush.strokeStyle = `rgba(${pinColor(type, colors)}, 0.8)`
    brush.lineWidth = Math.max(type === 'flow' ? 6 : 2, 1 / zoom)
    brush.beginPath()
    for (const line of same) {
      const [from, to] = lineEnds(line)
      if (zoom >= PLAIN) traceWire(brush, from, to)
      else {
        brush.moveTo(from.x, from.y)
        brush.lineTo(to.x, to.y)
      }
    }
    brush.stroke()
  }
}

/** Blocks without an element: far out all of them, close up those whose turn hasn't come yet. */
export function paintBlocks(
  brush: Brush,
  blocks: readonly DrawnBlock[],
  zoom: number,
  colors: TypeColors,
): void {
  for (const { record, x, y, shape } of blocks) {
    if (record.type !== 'group') continue
    brush.fillStyle = frameFill(record.color, colors) || 'rgba(128, 145, 167, 0.2)'
    brush.fillRect(x, y, shape.width, shape.height)
  }
  const solid = blocks.filter(({ record }) => record.type !== 'group')
  brush.fillStyle = '#1f2123'
  for (const { x, y, shape } of solid) brush.fillRect(x + 4, y + 4, shape.width - 8, shape.height - 8)
  for (const { record, x, y, shape } of solid) {
    brush.fillStyle = `rgb(${blockColor(record, colors)})`
    brush.fillRect(x + 4, y + 4, shape.width - 8, headHeight(shape) - 4)
  }
  if (zoom < PLAIN) return
  brush.fillStyle = '#fff'
  brush.font = '600 15px "IBM Plex Sans Variable", "IBM Plex Sans", sans-serif'
  for (const { x, y, shape } of blocks) brush.fillText(shape.title, x + 16, y + 43)
}

export function paintSelected(brush: Brush, blocks: readonly DrawnBlock[], zoom: number): void {
  brush.strokeStyle = '#f0913a'
  brush.lineWidth = Math.max(4, 2 / zoom)
  for (const { x, y, shape } of blocks) brush.strokeRect(x + 2, y + 2, shape.width - 4, shape.height - 4)
}
