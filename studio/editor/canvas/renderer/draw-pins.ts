import type { TypeColors } from '#core/blueprints/block-colors'
import { findPinLiteral, shortLiteralText } from '../../model/literals'
import type { ActionRecord, ActionTypeDefinition, PinDef, PinEntry, Side } from '../../model/records'
import type { Point } from '../../model/wire-path'
import { entriesOf, idOf } from '../../model/wires'
import type { Brush } from '../paint'
import { FIRST_ROW, HEAD } from './draw-block'
import { drawText, fitText, pinColorOf, setFont, traceRounded, type Rect } from './surface'

// Sizes of a pin's parts, in canvas pixels.
const PITCH = 31
const SIZE = 28
const INSET = 10
const DOT = 14
const LABEL = { height: 29, before: 38, after: 12 }
/** Smaller pins and labels are not drawn. In surface pixels. */
const LEAST = { pin: 3, label: 8 }

/** The pins that a block's type defines; for an unknown type, those that the block itself has. */
export const pinsOf = (block: ActionRecord, definition: ActionTypeDefinition | undefined, side: Side) =>
  (definition ? (side === 'in' ? definition.in_pins : definition.out_pins) : entriesOf(block, side)) ?? []

/** The square of a pin. */
function pinRect(block: Rect, side: Side, row: number, scale: number): Rect {
  const size = SIZE * scale
  const inset = INSET * scale
  return {
    x: side === 'in' ? block.x + inset : block.x + block.width - inset - size,
    y: block.y + Math.min(HEAD * scale, block.height) + (FIRST_ROW + row * PITCH) * scale,
    width: size,
    height: size,
  }
}

export function pinCentre(block: Rect, side: Side, row: number, scale: number): Point {
  const { x, y, width, height } = pinRect(block, side, row, scale)
  return { x: x + width / 2, y: y + height / 2 }
}

export function drawPins(
  brush: Brush,
  block: ActionRecord,
  definition: ActionTypeDefinition | undefined,
  rect: Rect,
  scale: number,
  colors: TypeColors,
): void {
  if (SIZE * scale < LEAST.pin) return
  for (const side of ['in', 'out'] as const) {
    for (const [row, pin] of (pinsOf(block, definition, side) as readonly PinDef[]).entries()) {
      const square = pinRect(rect, side, row, scale)
      if (square.y + square.height > rect.y + rect.height) break
      const isConnected = entriesOf(block, side).some((entry) => idOf(entry, side) === String(pin.id))
      brush.save()
      if (!isConnected && pin.optional) brush.globalAlpha = 0.7
      drawLabel(brush, labelOf(pin, side === 'in' ? block.in_pins : []), pin, square, side, rect.width, scale, colors)
      drawSquare(brush, pin, isConnected, square, scale, colors)
      brush.restore()
    }
  }
}

function labelOf({ id, state = '' }: PinDef, entries: readonly PinEntry[]): string {
  const name = String(state ?? '').replace(/(^|\s)\S/g, (start) => start.toUpperCase())
  const literal = findPinLiteral(entries, id)
  return [name, literal && shortLiteralText(literal.value)].filter(Boolean).join(' ')
}

function drawLabel(
  brush: Brush,
  label: string,
  { type }: PinDef,
  square: Rect,
  side: Side,
  blockWidth: number,
  scale: number,
  colors: TypeColors,
): void {
  const height = LABEL.height * scale
  if (!label || height < LEAST.label) return
  const [before, after] = [LABEL.before * scale, LABEL.after * scale]
  const room = blockWidth - 2 * INSET * scale
  setFont(brush, 400, Math.max(5, 15 * scale))
  const text = fitText(brush, label, room - before - after)
  const textWidth = brush.measureText(text).width
  const width = Math.min(before + textWidth + after, room)
  const middle = square.y + square.height / 2
  const right = square.x + square.width
  const isFlow = type === 'flow'
  traceRounded(brush, { x: side === 'in' ? square.x : right - width, y: middle - height / 2, width, height }, 6 * scale)
  brush.fillStyle = isFlow ? 'rgba(255, 255, 255, 0.2)' : `rgba(${pinColorOf(type, colors)}, 0.2)`
  brush.fill()
  const color = isFlow ? 'rgba(0, 0, 0, 0.5)' : `rgb(${pinColorOf(type, colors, '50d')})`
  drawText(brush, text, side === 'in' ? square.x + before : right - before - textWidth, middle, color)
}

function drawSquare(
  brush: Brush,
  { type }: PinDef,
  isConnected: boolean,
  square: Rect,
  scale: number,
  colors: TypeColors,
): void {
  const filled = type === 'flow' ? 'rgba(255, 255, 255, 0.7)' : `rgb(${pinColorOf(type, colors)})`
  traceRounded(brush, square, 10 * scale)
  brush.fillStyle = isConnected ? filled : 'rgba(0, 0, 0, 0.05)'
  brush.fill()
  brush.beginPath()
  brush.arc(square.x + square.width / 2, square.y + square.height / 2, (DOT * scale) / 2, 0, 2 * Math.PI)
  brush.fillStyle = `rgba(255, 255, 255, ${isConnected ? 0.9 : 0.5})`
  brush.fill()
}
