import type { TypeColors } from '#core/blueprints/block-colors'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'
import { isNamedFunction } from '../../model/setting-rows/type-groups'
import type { Brush } from '../paint'
import { blockColorOf, drawText, fitText, setFont, traceRounded, type Rect } from './surface'
import { blockHeight } from './transform'

/** Sizes of a block's parts, in canvas pixels. */
export const HEAD = 52
export const FIRST_ROW = 10
const RADIUS = 8
const PADDING = 15
/** A block that is lower than this gets no text, or is one solid shape. In surface pixels. */
const LEAST = { text: 14, detail: 24 }

const FRAME = '128, 145, 167'
const HEAD_TEXT = 'rgb(233, 236, 239)'

export function drawFrame(brush: Brush, { color }: ActionRecord, rect: Rect, scale: number, colors: TypeColors): void {
  const { width, height } = rect
  const own = typeof color === 'string' && color && color !== 'gray' ? colors[`${color}_main`] : undefined
  traceRounded(brush, rect, Math.min(4, width / 2, height / 2))
  brush.fillStyle = `rgba(${own ?? FRAME}, 0.2)`
  brush.fill()
  if (width <= 3 || height <= 3) return
  brush.strokeStyle = 'rgba(53, 54, 54, 0.75)'
  brush.lineWidth = Math.max(1, 4 * scale)
  brush.stroke()
}

/** Draws a block without its pins. Answers whether it is large enough to have some. */
export function drawBlock(
  brush: Brush,
  block: ActionRecord,
  definition: ActionTypeDefinition | undefined,
  rect: Rect,
  scale: number,
  colors: TypeColors,
): boolean {
  const { x, width, height } = rect
  const radius = Math.min(RADIUS * scale, width / 2, height / 2)
  const color = blockColorOf(block, colors)
  traceRounded(brush, rect, radius)
  if (height < LEAST.detail) {
    brush.fillStyle = solidColor(color, blockHeight(block))
    brush.fill()
    return false
  }
  brush.fillStyle = `rgba(${color}, 0.7)`
  brush.fill()
  brush.fillStyle = shading(brush, x, x + width, ['rgba(231, 231, 231, 0.6)', 'rgba(231, 231, 231, 0.55)'])
  brush.fill()

  const head = { ...rect, height: Math.min(HEAD * scale, height) }
  if (head.height > 1.5) {
    const corner = Math.min(radius, head.height)
    traceRounded(brush, head, [corner, corner, 0, 0])
    brush.fillStyle = `rgba(${color}, 0.95)`
    brush.fill()
    brush.fillStyle = shading(brush, x + width * 0.2, x + width, ['rgba(41, 41, 41, 0.08)', 'rgba(41, 41, 41, 0.16)'])
    brush.fill()
    drawTitles(brush, titlesOf(block, definition), head, scale)
  }
  drawValue(brush, valueText(block), rect, scale)
  return true
}

function shading(brush: Brush, from: number, to: number, [first, last]: [string, string]): CanvasGradient {
  const gradient = brush.createLinearGradient(from, 0, to, 0)
  gradient.addColorStop(0, first)
  gradient.addColorStop(1, last)
  return gradient
}

/** The mean colour of a block's head and body on dark ground, for blocks that are too small to show both. */
function solidColor(color: string, height: number): string {
  const BACKDROP = 38
  const head = Math.min(1, Math.max(0, HEAD / height))
  const channels = color.split(',').map((text) => {
    const channel = Number.parseInt(text, 10)
    const headPart = (channel * 0.95 + BACKDROP * 0.05) * 0.88
    const bodyPart = (channel * 0.7 + BACKDROP * 0.3) * 0.425 + 231 * 0.575
    return Math.round(headPart * head + bodyPart * (1 - head))
  })
  return `rgb(${channels.join(', ')})`
}

function titlesOf(block: ActionRecord, definition?: ActionTypeDefinition): { group: string; name: string } {
  if (isNamedFunction(block)) {
    const group = block.type.startsWith('state') ? 'state function' : 'function'
    return { group, name: block.is_public ? 'public' : 'private' }
  }
  return { group: definition?.group ?? '', name: definition?.text || block.type }
}

function drawTitles(brush: Brush, { group, name }: { group: string; name: string }, head: Rect, scale: number): void {
  const width = head.width - 2 * PADDING * scale
  if (head.height < LEAST.text || width < 8) return
  const [groupHeight, gap, nameHeight] = group ? [14 * scale, -4 * scale, 22 * scale] : [0, 0, 22 * scale]
  const left = head.x + PADDING * scale
  const top = head.y + (head.height - groupHeight - gap - nameHeight) / 2
  if (group) {
    setFont(brush, 400, Math.max(5, 14 * scale))
    brush.globalAlpha = 0.8
    drawText(brush, fitText(brush, group, width), left, top + groupHeight / 2, HEAD_TEXT)
    brush.globalAlpha = 1
  }
  setFont(brush, 500, Math.max(6, 18 * scale))
  drawText(brush, fitText(brush, name, width), left, top + groupHeight + gap + nameHeight / 2, HEAD_TEXT)
}

const WITH_DEFAULT = ['number_default', 'float_default', 'date_default']

function valueText({ type, value, default_value }: ActionRecord): string {
  if (type.startsWith('value_default') && typeof value === 'string') return value
  return WITH_DEFAULT.includes(type) ? String(default_value ?? '') : ''
}

function drawValue(brush: Brush, text: string, block: Rect, scale: number): void {
  const width = Math.min(200 * scale, block.width - 47 * scale)
  const height = 24 * scale
  if (!text || width < 10 || height < 4) return
  const top = block.y + Math.min(HEAD * scale, block.height) + (FIRST_ROW + 2) * scale
  const box = { x: block.x + PADDING * scale, y: top, width, height }
  traceRounded(brush, box, 6 * scale)
  brush.fillStyle = 'rgba(0, 0, 0, 0.08)'
  brush.fill()
  brush.strokeStyle = 'rgba(0, 0, 0, 0.01)'
  brush.lineWidth = Math.max(1, scale)
  brush.stroke()
  setFont(brush, 200, Math.max(5, 16 * scale))
  drawText(brush, fitText(brush, text, width - 12 * scale), box.x + 6 * scale, top + height / 2, 'rgba(0, 0, 0, 0.9)')
}
