import type { Point } from '../model/wire-path'
import type { Brush } from './paint'
import type { Box, DrawnBlock } from './scene'

/** At this zoom and below, a frame's name lies large over its blocks. */
export const TITLED = 0.3

// In window pixels.
const SIZE = 17
const HEIGHT = 32
const LETTER = 10
const PADDING = 24

export const frameTitle = ({ record }: DrawnBlock): string => String(record.name ?? '')

/** Where a frame's large title stands, in canvas pixels: there the frame can be held. */
function titleBox(frame: DrawnBlock, zoom: number): Box | null {
  const title = frameTitle(frame)
  if (zoom > TITLED || frame.record.type !== 'group' || !title) return null
  const { x, y, shape } = frame
  const width = Math.min(shape.width, (title.length * LETTER + PADDING) / zoom)
  return { left: x, right: x + width, top: y, bottom: y + Math.min(shape.height, HEIGHT / zoom) }
}

/** The frame whose large title lies at a canvas point. */
export function frameTitledAt(blocks: Iterable<DrawnBlock>, { x, y }: Point, zoom: number): DrawnBlock | null {
  if (zoom > TITLED) return null
  for (const block of blocks) {
    const box = titleBox(block, zoom)
    if (box && x >= box.left && x <= box.right && y >= box.top && y <= box.bottom) return block
  }
  return null
}

export function paintFrameTitles(brush: Brush, blocks: Iterable<DrawnBlock>, zoom: number): void {
  if (zoom > TITLED) return
  brush.font = `600 ${SIZE / zoom}px "IBM Plex Sans Variable", "IBM Plex Sans", sans-serif`
  brush.textAlign = 'center'
  brush.textBaseline = 'middle'
  for (const frame of blocks) {
    const box = titleBox(frame, zoom)
    if (!box) continue
    const { left, top, right, bottom } = box
    brush.fillStyle = 'rgba(20, 21, 23, 0.82)'
    brush.beginPath()
    brush.roundRect(left, top, right - left, bottom - top, 6 / zoom)
    brush.fill()
    brush.fillStyle = '#fff'
    brush.fillText(frameTitle(frame), (left + right) / 2, (top + bottom) / 2, right - left - PADDING / 2 / zoom)
  }
  brush.textAlign = 'start'
  brush.textBaseline = 'alphabetic'
}
