import { excerpt } from '#components/format/texts'
import type { TypeColors } from '#core/blueprints/block-colors'
import { frameFill } from '../model/colors'
import type { Point } from '../model/wire-path'
import { SANS } from '../ground/letters'
import { strengthOf, type Brush } from './paint'
import { fitText } from './renderer/surface'
import type { Box, DrawnBlock } from './scene'
import { FRAME_NAME } from './title-letters'

/** Below this zoom a frame's name stands large on its head and above, over all blocks. Closer up its element shows it. */
export const TITLED = 0.5

/** From a frame's top to the end of its title, in canvas pixels: as high as on its element. */
const HEAD = 46

// Height of a large title, in window pixels.
const HEIGHT = 26
/** A lower title has no room for its letters. */
const LOWEST = 18
const LETTER = 9
const PADDING = 20
/** A title narrower than this is left out, since it tells nothing. */
const LEAST = 60

export const frameTitle = ({ record }: DrawnBlock): string => excerpt(String(record.name ?? ''))

interface Title {
  readonly frame: DrawnBlock
  readonly box: Box
}

/**
 * Where the large titles stand, in canvas pixels: a frame can be held by its title. Each begins at its own frame's
 * corner, or behind the title of the frame around it where that leaves no room there.
 */
export function titlesOf(frames: Iterable<DrawnBlock>, zoom: number): Title[] {
  if (zoom >= TITLED) return []
  const titles: Title[] = []
  const outerFirst = [...frames].toSorted((one, other) => other.shape.width - one.shape.width)
  for (const frame of outerFirst) {
    const { x, y, shape } = frame
    const width = (frameTitle(frame).length * LETTER + PADDING) / zoom
    const bottom = y + HEAD
    let [left, top, end] = [x, bottom - HEIGHT / zoom, x + shape.width]
    const isInWay = ({ box }: Title) =>
      box.top < bottom && box.bottom > top && box.left < Math.min(end, left + width) && box.right > left
    for (let other = titles.find(isInWay); other; other = titles.find(isInWay)) {
      const { box } = other
      if (box.left > left) end = box.left
      else if (bottom - box.bottom >= LOWEST / zoom) top = box.bottom
      else left = box.right
    }
    const right = Math.min(end, left + width)
    if (frameTitle(frame) && right - left >= Math.min(width, LEAST / zoom))
      titles.push({ frame, box: { left, right, top, bottom } })
  }
  return titles
}

/** The frame whose large title lies at a canvas point. */
export const frameTitledAt = (frames: Iterable<DrawnBlock>, { x, y }: Point, zoom: number): DrawnBlock | undefined =>
  titlesOf(frames, zoom).find(({ box }) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom)?.frame

const GRAY = 'rgba(128, 145, 167, 0.2)'

const holds = (outer: DrawnBlock, { x, y }: Point): boolean =>
  outer.x < x && outer.y < y && outer.x + outer.shape.width > x && outer.y + outer.shape.height > y

export function paintFrameTitles(
  brush: Brush,
  frames: Iterable<DrawnBlock>,
  zoom: number,
  colors: TypeColors,
  background: string,
): void {
  brush.save()
  // Letters have one size in window pixels. With another at every step of a zoom they would be drawn anew each time.
  brush.scale(1 / zoom, 1 / zoom)
  brush.font = `600 ${FRAME_NAME}px ${SANS}`
  brush.textBaseline = 'middle'
  for (const { frame, box } of titlesOf(frames, zoom)) {
    const [x, y] = [box.left * zoom, box.top * zoom]
    const [room, height] = [box.right * zoom - x, box.bottom * zoom - y]
    const text = fitText(brush, frameTitle(frame).slice(0, room / 4), room - PADDING)
    brush.globalAlpha = strengthOf(frame)
    // A title within its frame is painted as the frame's head, which is translucent where blocks and wires lie below.
    const isInside = HEAD * zoom >= LOWEST && y < frame.y * zoom
    const top = isInside ? frame.y * zoom : y
    brush.beginPath()
    brush.roundRect(x, top, brush.measureText(text).width + PADDING, y + height - top, [5, 5, 0, 0])
    const below = [...frames].filter((other) => other === frame || holds(other, frame))
    for (const fill of [background, ...below.map(({ record }) => frameFill(record.color, colors) || GRAY)]) {
      brush.fillStyle = fill
      brush.fill()
    }
    brush.fillStyle = '#fff'
    brush.fillText(text, x + PADDING / 2, Math.max(y + height / 2, top + (isInside ? FRAME_NAME * 0.75 : 0)))
  }
  brush.restore()
}
