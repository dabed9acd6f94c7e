import { excerpt } from '#components/format/texts'
import { beginOf } from '#libs/letters'
import { getTypeFromBlock, getTypeFromName, type TypeColors } from '#core/blueprints/block-colors'
import { SANS } from '../../ground/letters'
import type { ActionRecord } from '../../model/records'
import type { Brush } from '../paint'

/** A rectangle in surface pixels. */
export interface Rect {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

const FALLBACK = '90, 100, 120'

export function blockColorOf(block: ActionRecord, colors: TypeColors): string {
  const isPublic = Boolean(block.is_public || block.function?.is_public)
  const key = getTypeFromBlock({ ...block, function: { ...block.function, is_public: isPublic } })
  return colors[`${key}_main`] ?? colors.function_main ?? FALLBACK
}

/** The colour of a pin. `shade` "50d" is that of its label. */
export function pinColorOf(type: string | undefined, colors: TypeColors, shade: 'main' | '50d' = 'main'): string {
  const key = getTypeFromName(type ?? '').replace('private_function', 'execute_function')
  return colors[`${key}_${shade}`] ?? colors[`function_${shade}`] ?? FALLBACK
}

export function traceRounded(brush: Brush, { x, y, width, height }: Rect, radius: number | number[]): void {
  brush.beginPath()
  // Round corners this small can't be seen, and would take most of the time that a large blueprint needs.
  if (Number(radius) < 0.5) brush.rect(x, y, width, height)
  else brush.roundRect(x, y, width, height, radius)
}

export const setFont = (brush: Brush, weight: number, size: number): void =>
  void (brush.font = `${weight} ${size}px ${SANS}`)

/** Letters of a text that are measured at most: no line has room for more, and a million take seconds. */
const READ = 1000

/** The text, or as much of its beginning as fits with an ellipsis. */
export function fitText(brush: Brush, whole: string, width: number): string {
  const text = excerpt(whole, READ)
  if (brush.measureText(text).width <= width) return text
  const cut = (letters: number) => `${beginOf(text, letters).trimEnd()}…`
  let [fits, tooMany] = [1, text.length]
  while (tooMany - fits > 1) {
    const middle = (fits + tooMany) >> 1
    if (brush.measureText(cut(middle)).width <= width) fits = middle
    else tooMany = middle
  }
  return cut(fits)
}

/** Writes a text whose middle lies at `y`. */
export function drawText(brush: Brush, text: string, x: number, y: number, color: string): void {
  brush.textBaseline = 'middle'
  brush.fillStyle = color
  brush.fillText(text, x, y)
  brush.textBaseline = 'alphabetic'
}
