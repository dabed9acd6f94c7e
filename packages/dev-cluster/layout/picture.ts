// The blueprint before and after a layout, side by side in one scale.

import { around, type Box } from './boxes'
import type { Item, Wire } from './tree'

export interface PictureOrder {
  items: readonly (Item & { title: string })[]
  wires: readonly Wire[]
  after: ReadonlyMap<string, Box>
  newFrame?: Box | null
  width?: number
}

const EDGE = 32
const HEADING = 64
const INK = { ground: '#16181d', frame: '#22262e', line: '#566072', block: '#2f3642', text: '#c9d1de', flow: '#7fb2ff' }
const READABLE = 7

export function comparison({ items, wires, after, newFrame, width = 2400 }: PictureOrder): string {
  const now = items.map((item) => ({ ...item, ...after.get(item.guid) }))
  const frame = { guid: '', kind: 'frame', title: 'New frame' } as const
  const sides = { Before: items, After: newFrame ? [{ ...frame, ...newFrame }, ...now] : now }
  const worlds = Object.values(sides).map((list) => around(list))
  const room = (width - 3 * EDGE) / 2
  const [wide, tall] = (['width', 'height'] as const).map((side) => Math.max(1, ...worlds.map((box) => box[side])))
  const scale = Math.min(1, room / wide!, (width * 1.5) / tall!)
  const height = Math.ceil(tall! * scale) + HEADING + EDGE

  const halves = Object.entries(sides).map(([heading, list], i) => {
    const left = EDGE + i * (room + EDGE)
    const { top, left: start } = worlds[i]!
    const shift = `translate(${left} ${HEADING}) scale(${round(scale)}) translate(${round(-start)} ${round(-top)})`
    return [
      `<text x="${left}" y="42" font-size="26" fill="${INK.text}">${heading}</text>`,
      `<g transform="${shift}">${drawing(list, wires, scale)}</g>`,
    ].join('')
  })
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" font-family="sans-serif">`,
    `<rect width="100%" height="100%" fill="${INK.ground}"/>${halves.join('')}</svg>`,
  ].join('')
}

function drawing(items: PictureOrder['items'], wires: readonly Wire[], scale: number): string {
  const boxes = new Map(items.map((item) => [item.guid, item]))
  const isFrame = ({ kind }: Item) => kind === 'frame'
  const frames = items.filter(isFrame).toSorted((a, b) => b.width * b.height - a.width * a.height)
  const lines = wires.map(({ from, to, fromY, toY, flow }) => {
    const [a, b] = [boxes.get(from), boxes.get(to)]
    if (!a || !b) return ''
    const [x1, y1, x2, y2] = [a.left + a.width, a.top + fromY, b.left, b.top + toY].map(round) as Four
    const bend = Math.max(40, Math.abs(x2 - x1) / 2)
    const look = flow ? `stroke="${INK.flow}" stroke-width="5"` : `stroke="${INK.line}" stroke-width="3"`
    return `<path d="M${x1} ${y1}C${x1 + bend} ${y1} ${x2 - bend} ${y2} ${x2} ${y2}" fill="none" ${look}/>`
  })
  const blocks = items.filter((item) => !isFrame(item))
  return [...frames.map((one) => drawn(one, scale)), ...lines, ...blocks.map((one) => drawn(one, scale))].join('')
}

type Four = [number, number, number, number]

function drawn({ kind, title, top, left, width, height }: PictureOrder['items'][number], scale: number): string {
  const isFrame = kind === 'frame'
  const look = isFrame ? `fill="${INK.frame}" stroke="${INK.line}" stroke-width="4"` : `fill="${INK.block}"`
  const [x, y, w, h] = [left, top, width, height].map(round) as Four
  const size = isFrame ? 44 : 22
  const name = title.slice(0, Math.floor(width / (size * 0.55)))
  const at = `x="${x + 16}" y="${y + size + 14}" font-size="${size}"`
  const words = `<text ${at} fill="${INK.text}">${escaped(name)}</text>`
  const box = `<rect x="${x}" y="${y}" width="${w}" height="${h}" rx="10" ${look}/>`
  return size * scale < READABLE ? box : box + words
}

const round = (value: number): number => Math.round(value * 1000) / 1000

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
const escaped = (text: string): string =>
  // Other control characters have no place in XML.
  text.replace(/[\p{Cc}\p{Cs}]/gu, ' ').replace(/[&<>"]/g, (sign) => ENTITIES[sign]!)
