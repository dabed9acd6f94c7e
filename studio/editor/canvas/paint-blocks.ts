import { headHeight, rowPlace, TITLE_SIZE } from '../model/block-shape'
import { blockColor, type TypeColors } from '#core/blueprints/block-colors'
import { frameFill, pinColor } from '../model/colors'
import { SANS } from '../letters'
import { frameTitle, TITLED } from './frame-titles'
import { fitText } from './renderer/surface'
import { frameTitleSize, titleSize } from './title-letters'
import type { ActionRecord } from '../model/records'
import { paintInStrength, type Brush } from './paint'
import type { DrawnBlock } from './scene'

/** Below this zoom nobody could tell the pins apart. */
export const DETAILED = 0.25
/** Up to this zoom a head shows the title alone. */
export const DISTANT = 0.75
/** Around a block: its states are shown there. */
export const EDGE = 4
/** Of a block's title, from the block's corner. */
export const TITLE = { left: 16, middle: 38 }
/** From the middle of a line down to where its letters stand, for each pixel of their size. */
const DROP = 0.375
/** Behind a block's texts: dark enough to stand out from the canvas. */
export const BODY = '#181a1c'
/** From a block's left or right edge to the dark area behind its texts. */
const GLASS = 30
const PIN = 12
const SETTING = { top: 54, pitch: 32, height: 27, inset: 12 }

export const isFrame = ({ record }: DrawnBlock): boolean => record.type === 'group'

export const isWarning = ({ record }: DrawnBlock): boolean => record.type === 'comment_warning_icon'

/** Blocks as their elements look: far out all of them, close up those that have none yet. */
export const paintBlocks = (brush: Brush, blocks: readonly DrawnBlock[], zoom: number, colors: TypeColors): void =>
  paintInStrength(brush, blocks, (alike) => paintAlike(brush, alike, zoom, colors))

function paintAlike(brush: Brush, blocks: readonly DrawnBlock[], zoom: number, colors: TypeColors): void {
  for (const { record, x, y, shape } of blocks.filter(isFrame)) {
    brush.fillStyle = frameFill(record.color, colors) || 'rgba(128, 145, 167, 0.2)'
    brush.fillRect(x, y, shape.width, shape.height)
  }
  const solid = blocks.filter((block) => !isFrame(block) && !isWarning(block))
  const heads = groupedBy(solid, ({ record }) => blockColor(record, colors))
  const fill = ({ x, y, shape }: DrawnBlock, height: number) =>
    brush.fillRect(x + EDGE, y + EDGE, shape.width - 2 * EDGE, height - EDGE)
  for (const [color, same] of heads) {
    brush.fillStyle = zoom < DETAILED ? BODY : `rgba(${color}, 0.2)`
    for (const block of same) fill(block, block.shape.height - EDGE)
  }
  for (const [color, same] of heads) {
    brush.fillStyle = darkened(color)
    for (const block of same) fill(block, headHeight(block.shape))
  }
  if (zoom >= DETAILED) paintDetails(brush, solid, colors)
  paintWarnings(brush, blocks.filter(isWarning))
  paintBorders(
    brush,
    solid.filter(({ shape }) => shape.invalid),
    zoom,
    '#e74c3c',
  )
  // From further away names stand in the window's own letters.
  if (zoom >= TITLED) paintTexts(brush, blocks, zoom)
}

/** An exclamation mark on a disc. */
function paintWarnings(brush: Brush, blocks: readonly DrawnBlock[]): void {
  for (const { x, y, shape } of blocks) {
    const middle = x + shape.width / 2
    brush.fillStyle = '#f0913a'
    brush.beginPath()
    brush.arc(middle, y + 40, 36, 0, 2 * Math.PI)
    brush.fill()
    brush.fillStyle = '#fff'
    brush.fillRect(middle - 4, y + 20, 8, 24)
    brush.fillRect(middle - 4, y + 52, 8, 8)
  }
}

/** What stands behind a block's name. */
export const headFill = (record: ActionRecord, colors: TypeColors): string => darkened(blockColor(record, colors))

const darkened = (color: string) => `rgb(${color.split(',').map((channel) => Math.round(Number(channel) * 0.6 + 8))})`

function groupedBy<Item, Key>(items: Iterable<Item>, keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const found = new Map<Key, Item[]>()
  for (const item of items) {
    const key = keyOf(item)
    const same = found.get(key)
    if (same) same.push(item)
    else found.set(key, [item])
  }
  return found
}

function paintDetails(brush: Brush, blocks: readonly DrawnBlock[], colors: TypeColors): void {
  brush.fillStyle = BODY
  for (const { x, y, shape } of blocks) {
    const head = headHeight(shape)
    brush.fillRect(x + GLASS, y + head, shape.width - 2 * GLASS, shape.height - head - EDGE)
  }
  brush.fillStyle = 'rgba(0, 0, 0, 0.26)'
  for (const { x, y, shape } of blocks) {
    for (let line = 0; line < shape.settings.length; line++) {
      const top = y + SETTING.top + SETTING.pitch * line
      brush.fillRect(x + SETTING.inset, top, shape.width - 2 * SETTING.inset, SETTING.height)
    }
  }
  const pins = blocks.flatMap(({ x, y, shape }) =>
    (['in', 'out'] as const).flatMap((side) =>
      shape[side].flatMap(({ type }, row) => {
        const place = rowPlace(shape, side, row)
        return type === 'seperator' ? [] : { type, x: x + place.x - PIN / 2, y: y + place.y - PIN / 2 }
      }),
    ),
  )
  for (const [color, same] of groupedBy(pins, ({ type }) => pinColor(type, colors))) {
    brush.fillStyle = `rgb(${color})`
    for (const { x, y } of same) brush.fillRect(x, y, PIN, PIN)
  }
}

function paintTexts(brush: Brush, blocks: readonly DrawnBlock[], zoom: number): void {
  const letters = (size: number) => `600 ${size}px ${SANS}`
  brush.fillStyle = '#fff'
  const frameSize = frameTitleSize(zoom)
  brush.font = letters(frameSize)
  for (const frame of blocks)
    if (isFrame(frame)) {
      const title = fitText(brush, frameTitle(frame), frame.shape.width - 40)
      brush.fillText(title, frame.x + 20, frame.y + 20 + DROP * frameSize)
    }
  const solid = blocks.filter((block) => !isFrame(block) && !isWarning(block))
  const isDistant = zoom < DISTANT
  for (const [most, same] of groupedBy(solid, ({ shape }) => (isDistant ? shape.fromAfar.size : TITLE_SIZE))) {
    const size = titleSize(zoom, most)
    brush.font = letters(size)
    // Only names in the smallest letters can be too long, and to measure takes longer than to paint.
    const textOf = ({ shape }: DrawnBlock) => {
      if (!isDistant) return shape.title
      return most > TITLE_SIZE ? shape.fromAfar.name : fitText(brush, shape.fromAfar.name, shape.width - 32)
    }
    for (const block of same) brush.fillText(textOf(block), block.x + TITLE.left, block.y + TITLE.middle + DROP * size)
  }
}

export const paintSelected = (brush: Brush, blocks: readonly DrawnBlock[], zoom: number): void =>
  paintBorders(brush, blocks, zoom, '#f0913a')

function paintBorders(brush: Brush, blocks: readonly DrawnBlock[], zoom: number, color: string): void {
  brush.strokeStyle = color
  brush.lineWidth = Math.max(4, 2 / zoom)
  for (const { x, y, shape } of blocks) brush.strokeRect(x + 2, y + 2, shape.width - 4, shape.height - 4)
}
