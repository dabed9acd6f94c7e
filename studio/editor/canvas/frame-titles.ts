import type { Point } from '../model/wire-path'
import type { Brush } from './paint'
import type { Box, DrawnBlock } from './scene'

/** At this zoom and below, a frame's name stands large above it, over all blocks. */
export const TITLED = 0.5

// In window pixels.
const SIZE = 15
const HEIGHT = 26
const LETTER = 9
const PADDING = 20

export const frameTitle = ({ record }: DrawnBlock): string => String(record.name ?? '')

/** Where a frame's large title stands, in canvas pixels: there the frame can be held. */
export function titleBox(frame: DrawnBlock, zoom: number): Box | null {
  const title = frameTitle(frame)
  if (zoom > TITLED || !title) return null
  const { x, y, shape } = frame
  const width = Math.min(shape.width, (title.length * LETTER + PADDING) / zoom)
  return { left: x, right: x + width, top: y - HEIGHT / zoom, bottom: y }
}

/** The frame whose large title lies at a canvas point. */
export function frameTitledAt(frames: Iterable<DrawnBlock>, { x, y }: Point, zoom: number): DrawnBlock | null {
  if (zoom > TITLED) return null
  for (const frame of frames) {
    const box = titleBox(frame, zoom)
    if (box && x >= box.left && x <= box.right && y >= box.top && y <= box.bottom) return frame
  }
  return null
}

export function paintFrameTitles(brush: Brush, frames: Iterable<DrawnBlock>, zoom: number): void {
  if (zoom > TITLED) return
  brush.save()
  // In window pixels: letters of another size at every step of a zoom would be drawn anew each time.
  brush.scale(1 / zoom, 1 / zoom)
  brush.font = `600 ${SIZE}px "IBM Plex Sans Variable", "IBM Plex Sans", sans-serif`
  brush.textBaseline = 'middle'
  for (const frame of frames) {
    const box = titleBox(frame, zoom)
    if (!box) continue
    const [x, y] = [box.left * zoom, box.top * zoom]
    const [width, height] = [box.right * zoom - x, box.bottom * zoom - y]
    brush.fillStyle = 'rgba(20, 21, 23, 0.82)'
    brush.fillRect(x, y, width, height)
    brush.fillStyle = '#fff'
    brush.fillText(frameTitle(frame), x + PADDING / 2, y + height / 2, width - PADDING / 2)
  }
  brush.restore()
}
