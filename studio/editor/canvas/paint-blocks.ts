import { headHeight, rowPlace, TITLE_SIZE, type BlockShape } from '../model/block-shape'
import { blockColor, type TypeColors } from '#core/blueprints/block-colors'
import { frameFill, pinColor } from '../model/colors'
import { SANS } from '../ground/letters'
import { frameTitle, TITLED } from './frame-titles'
import { fitText } from './renderer/surface'
import { frameTitleSize, titleSize } from './title-letters'
import type { ActionRecord } from '../model/records'
import type { Point } from '../model/wire-path'
import { HAIR, paintInStrength, type Brush } from './paint'
import type { DrawnBlock } from './scene'

/** Below this zoom nobody could tell the pins apart. */
export const DETAILED = 0.33
/** Up to this zoom a block's head shows the title alone. */
export const DISTANT = 0.75
/** Space around a block in which its states are shown. */
export const EDGE = 4
/** Place of a block's title, from the block's corner. */
export const TITLE = { left: 16, middle: 38 }
/** From the middle of a line down to the foot of its letters, as a share of their size. */
const DROP = 0.375
/** The ground behind a block's texts: dark enough to stand out from the canvas. */
export const BODY = '#181a1c'
/** From a block's left or right edge to the dark area behind its texts. */
const GLASS = 30
export const PIN = 12
/** Radius of a block's corners. */
export const ROUND = 8
/** Side of a square as large as what a round corner leaves out. */
const CUT = ROUND * Math.sqrt(1 - Math.PI / 4)
const SETTING = { top: 54, pitch: 32, height: 27, inset: 12 }

export const isFrame = ({ record }: DrawnBlock): boolean => record.type === 'group'

export const isNote = ({ record }: DrawnBlock): boolean => record.type.startsWith('comment_')

export const isWarning = ({ record }: DrawnBlock): boolean => record.type === 'comment_warning_icon'

/** Paints blocks as their elements look: far out all of them, close up those that have no element yet. */
export const paintBlocks = (
  brush: Brush,
  blocks: readonly DrawnBlock[],
  zoom: number,
  colors: TypeColors,
  sizeOf: SizeOf = ownSize,
  isOver = false,
): void => paintInStrength(brush, blocks, (alike) => paintAlike(brush, alike, zoom, colors, sizeOf, isOver))

/** How large a block is painted. Far out that may be more than its own size, to hold its name. */
export interface CardSize extends Pick<BlockShape, 'width' | 'height'> {
  /** How much further left and up the card begins than its block. */
  readonly before?: number
  readonly above?: number
}
type SizeOf = (block: DrawnBlock) => CardSize
const ownSize: SizeOf = ({ shape }) => shape

function paintAlike(
  brush: Brush,
  blocks: readonly DrawnBlock[],
  zoom: number,
  colors: TypeColors,
  sizeOf: SizeOf,
  isOver: boolean,
): void {
  for (const { record, x, y, shape } of blocks.filter(isFrame)) {
    brush.fillStyle = frameFill(record.color, colors) || 'rgba(128, 145, 167, 0.2)'
    brush.fillRect(x, y, shape.width, shape.height)
  }
  const solid = blocks.filter((block) => !isFrame(block) && !isWarning(block))
  const heads = groupedBy(solid, ({ record }) => blockColor(record, colors))
  if (zoom < TITLED) paintCards(brush, heads, zoom, sizeOf, isOver)
  else {
    const fill = ({ x, y, shape }: DrawnBlock, height: number) =>
      brush.fillRect(x + EDGE, y + EDGE, shape.width - 2 * EDGE, height - EDGE)
    for (const [color, same] of heads) {
      brush.fillStyle = `rgba(${color}, 0.2)`
      for (const block of same) fill(block, block.shape.height - EDGE)
    }
    for (const [color, same] of heads) {
      brush.fillStyle = darkened(color)
      for (const block of same) fill(block, headHeight(block.shape))
    }
    paintDetails(brush, solid)
  }
  if (zoom >= DETAILED) paintPins(brush, solid, colors)
  paintWarnings(brush, blocks.filter(isWarning))
  paintBorders(
    brush,
    solid.filter(({ shape }) => shape.invalid),
    zoom,
    '#e74c3c',
    sizeOf,
  )
  // Further out `block-names.ts` paints the names, in the window's own letters.
  if (zoom >= TITLED) paintTexts(brush, blocks, zoom)
}

/**
 * Far out a block is one card in its colour: whole, with round corners, and nothing in it that can't be read. Cards
 * that lie over others have an edge, or those of one colour would flow together.
 */
function paintCards(
  brush: Brush,
  kinds: ReadonlyMap<string, readonly DrawnBlock[]>,
  zoom: number,
  sizeOf: SizeOf,
  isOver: boolean,
): void {
  brush.strokeStyle = BODY
  brush.lineWidth = HAIR / zoom
  // Corners of less than a pixel aren't seen. A faint card would show that it is painted twice.
  const cut = ROUND * zoom < 1 || brush.globalAlpha < 1 ? 0 : CUT
  for (const [color, same] of kinds) {
    brush.fillStyle = body(color, zoom)
    if (zoom < DETAILED) {
      for (const block of same) paintSolidCard(brush, block, sizeOf(block), cut, isOver)
      continue
    }
    // Translucent cards are one shape: overlaps would show.
    const fill = (heightOf: (block: DrawnBlock) => number, corners: number | number[]) => {
      brush.beginPath()
      for (const block of same) {
        const [left, top, width] = cardBox(block, sizeOf(block), EDGE)
        brush.roundRect(left, top, width, heightOf(block) - EDGE, corners)
      }
      brush.fill()
    }
    fill((block) => sizeOf(block).height - EDGE, ROUND)
    brush.fillStyle = darkened(color)
    fill(({ shape }) => headHeight(shape), [ROUND, ROUND, 0, 0])
    const near = nearness(zoom)
    brush.fillStyle = mixed(color, 0.6 - 0.5 * near, 8 + 12 * near, 0.96)
    for (const block of same) {
      const [left, , width] = cardBox(block, sizeOf(block), GLASS)
      const head = headHeight(block.shape)
      brush.fillRect(left, block.y + head, width, block.shape.height - head - EDGE)
    }
  }
}

/** Paints a card as two rectangles that leave its corners out: for round ones the browser takes three times as long. */
function paintSolidCard(brush: Brush, place: Point, size: CardSize, cut: number, isOver: boolean): void {
  const [left, top, width, height] = cardBox(place, size, EDGE)
  brush.fillRect(left, top + cut, width, height - 2 * cut)
  if (cut) brush.fillRect(left + cut, top, width - 2 * cut, height)
  if (isOver) brush.strokeRect(left, top, width, height)
}

/** Paints warnings: an exclamation mark on a disc. */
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

/** The colours behind a block's name and behind the rest of it. */
export const headFill = (record: ActionRecord, colors: TypeColors): string => darkened(blockColor(record, colors))
export const bodyFill = (record: ActionRecord, colors: TypeColors, zoom: number): string =>
  body(blockColor(record, colors), zoom)

const darkened = (color: string) => mixed(color, 0.6, 8)
/** From 0, where a block is one colour, to 1, where its element takes over. In between its body gets darker. */
const nearness = (zoom: number) => Math.max(0, (zoom - DETAILED) / (TITLED - DETAILED))
/** The colour of a block's body. It is translucent, so that wires are seen up to their pins. */
const body = (color: string, zoom: number) => {
  const near = nearness(zoom)
  return mixed(color, 0.6 - 0.26 * near, 8 + 14 * near, 1 - 0.5 * near)
}
const mixed = (color: string, share: number, more: number, strength = 1) =>
  `rgba(${color.split(',').map((channel) => Math.round(Number(channel) * share + more))}, ${strength})`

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

function paintDetails(brush: Brush, blocks: readonly DrawnBlock[]): void {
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
}

function paintPins(brush: Brush, blocks: readonly DrawnBlock[], colors: TypeColors): void {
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
    // Only names in the smallest letters can be too long, so only they are measured: that takes longer than painting.
    const textOf = ({ shape }: DrawnBlock) => {
      if (!isDistant) return shape.title
      return most > TITLE_SIZE ? shape.fromAfar.name : fitText(brush, shape.fromAfar.name, shape.width - 32)
    }
    for (const block of same) brush.fillText(textOf(block), block.x + TITLE.left, block.y + TITLE.middle + DROP * size)
  }
}

export const paintSelected = (brush: Brush, blocks: readonly DrawnBlock[], zoom: number, sizeOf = ownSize): void =>
  paintBorders(brush, blocks, zoom, '#f0913a', sizeOf)

function paintBorders(brush: Brush, blocks: readonly DrawnBlock[], zoom: number, color: string, sizeOf: SizeOf): void {
  brush.strokeStyle = color
  brush.lineWidth = Math.max(4, 2 / zoom)
  for (const block of blocks) outline(brush, block, sizeOf(block), 2)
}

const cardBox = ({ x, y }: Point, { width, height, before = 0, above = 0 }: CardSize, inset: number) =>
  [x - before + inset, y - above + inset, before + width - 2 * inset, above + height - 2 * inset] as const

/** Draws a line along a block's edge, or `inset` pixels inside. Frames have no round corners. */
export function outline(brush: Brush, block: DrawnBlock, size: CardSize, inset = 0): void {
  brush.beginPath()
  brush.roundRect(...cardBox(block, size, inset), isFrame(block) ? 0 : ROUND)
  brush.stroke()
}
