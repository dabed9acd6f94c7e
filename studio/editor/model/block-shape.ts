import { bodyShape, PIN_HEIGHT, type BodyShape } from './body-shape'
import { headShape, nameFromAfar, type HeadShape } from './head-shape'
import type { PinContext, VisiblePin } from './pins'
import type { Side } from './records'
import type { Point } from './wire-path'
import type { SettingContext } from './setting-lines'

/** What a block shows, and how large that is. Worked out from its record, never measured on the page. */
export interface BlockShape extends HeadShape, BodyShape {
  readonly width: number
  readonly height: number
  /** The name in the head when the block is seen from further away, and the size of its letters. */
  readonly fromAfar: { readonly name: string; readonly size: number }
}

/** The size by which overlapping blocks are ordered: a block that contains another one is larger. */
export const sizeOf = ({ width, height }: BlockShape): number => Math.round(width + height)

export type Font = 'label' | 'title' | 'code'
export type TextWidth = (text: string, font: Font) => number

// The measures of the style sheet's `.item`: change them there and here together.
const FIRST_PIN = 90
const HEAD = 58
const SETTING_HEIGHT = 32
const PIN_INSET = 30
const BORDER = 4
const MIN_WIDTH = 200
const BESIDE_TITLE = 16
/** Size of the letters in a head. */
export const TITLE_SIZE = 15
/** Largest size of these letters from further away, where there is room. */
export const LARGEST_TITLE = 22

/** Where a wire ends, from the block's top left corner. For a pin that the block doesn't show, its first one counts. */
export const pinPlace = (shape: BlockShape, side: Side, id: string): Point =>
  rowPlace(
    shape,
    side,
    Math.max(
      0,
      shape[side].findIndex((pin) => String(pin.id) === id),
    ),
  )

/** The place of a pin by its row, which counts from 0. The row after the last pin is where the next one would stand. */
export const rowPlace = (shape: BlockShape, side: Side, row: number): Point => ({
  x: side === 'in' ? PIN_INSET : shape.width - PIN_INSET,
  y: firstPin(shape) + PIN_HEIGHT * row,
})

/** The pin at a point, seen from the block's corner. Its name doesn't belong to it. */
export function pinAt(shape: BlockShape, { x, y }: Point): { side: Side; pin: VisiblePin } | null {
  for (const side of ['in', 'out'] as const) {
    const first = rowPlace(shape, side, 0)
    const pin = shape[side][Math.round((y - first.y) / PIN_HEIGHT)]
    if (pin && pin.type !== 'seperator' && Math.abs(x - first.x) <= PIN_INSET) return { side, pin }
  }
  return null
}

type Headed = Pick<BlockShape, 'settings'>

const firstPin = ({ settings }: Headed) => FIRST_PIN + SETTING_HEIGHT * settings.length
/** Height of a block's head. */
export const headHeight = ({ settings }: Headed): number => HEAD + SETTING_HEIGHT * settings.length

/** The title from further away, in the largest letters that fit. A name too long for small ones is cut off. */
function titleFromAfar(context: SettingContext, title: string, width: number, textWidth: TextWidth) {
  const name = nameFromAfar(context, title)
  const size = (TITLE_SIZE * (width - 2 * BESIDE_TITLE)) / textWidth(name, 'title')
  return { name, size: Math.max(TITLE_SIZE, Math.min(LARGEST_TITLE, Math.floor(size))) }
}

export function blockShape(context: PinContext & SettingContext, textWidth: TextWidth): BlockShape {
  const { block } = context
  const head = headShape(context, textWidth)
  const body = bodyShape(context, textWidth)
  const sized = (width: number, height: number): BlockShape => ({
    ...head,
    ...body,
    width,
    height,
    fromAfar: titleFromAfar(context, head.title, width, textWidth),
  })
  if (block.type === 'group') return sized(block.width || 50, block.height || 50)
  if (block.type === 'comment_warning_icon') return sized(block.width || 50, 80)
  const narrowest = block.type.includes('line_stop') ? 10 : MIN_WIDTH
  return sized(
    Math.ceil(Math.max(narrowest, body.width, head.width)) + 2 * BORDER,
    headHeight(head) + body.height + BORDER,
  )
}
