import { textOf } from '#libs/values'
import type { TypeColors } from '../model/colors'
import { commentsOf } from '../model/comments'
import { isNamedFunction } from '../model/setting-rows/type-groups'
import type { Point } from '../model/wire-path'
import { titlesOf } from './frame-titles'
import type { Brush } from './paint'
import { EDGE, headFill, isFrame } from './paint-blocks'
import type { Box, DrawnBlock } from './scene'

// In window pixels: letters of another size at every step of a zoom would be drawn anew each time.
const FONT = '500 11px "IBM Plex Sans Variable", "IBM Plex Sans", sans-serif'
const LINE = 13
const INSET = 4
/** Less of a name tells nothing. */
const SHORTEST = 40
/** So much of its name the start of a flow shows, if need be over its neighbours. */
const START = 90
/** With so much room beside it, the start leaves the next block its name. */
const SHARED = 48
const LONGEST = 180
/** In letters: no name has room for more. */
const READ = 60

/** One line of a block's name, in window pixels from the corner of the canvas. */
export interface Label extends Box {
  right: number
  readonly block: DrawnBlock
  readonly text: string
  readonly isTitle: boolean
}

/** What a block is, and what people have chosen or typed in it: that tells one "Storage" from the next. */
function linesOf({ record, shape }: DrawnBlock): string[] {
  const [comment] = commentsOf(record)
  if (record.type === 'comment_chat') return comment ? [textOf(comment.text).slice(0, READ)] : []
  const typed = shape.valueBox && textOf(record[shape.valueBox.field])
  const chosen = typed || shape.settings.find((line) => !line.isLabel && !line.isEmpty && !line.isNeeded)?.text
  if (!chosen) return [shape.title]
  return isNamedFunction(record) ? [chosen] : [shape.title, chosen.slice(0, READ)]
}

const isFlow = ({ type }: { type: string }) => type === 'flow'
const startsFlow = ({ shape }: DrawnBlock): boolean => shape.out.some(isFlow) && !shape.in.some(isFlow)

/** Finds what stands on the same line of the window, so that not every box is held against every other. */
function createRows() {
  const rows = new Map<number, Box[]>()
  return {
    add(box: Box): void {
      for (let row = Math.floor(box.top / LINE); row * LINE < box.bottom; row++) {
        const same = rows.get(row)
        if (same) same.push(box)
        else rows.set(row, [box])
      }
    },
    /** How wide a box can be before it touches one of these on its right; 0 where it stands on one. */
    room({ left, top, bottom }: Omit<Box, 'right'>): number {
      let room = LONGEST
      for (let row = Math.floor(top / LINE); row * LINE < bottom; row++)
        for (const box of rows.get(row) ?? [])
          if (box.right > left && box.top < bottom && box.bottom > top)
            room = Math.min(room, Math.max(0, box.left - left))
      return room
    },
  }
}

/**
 * The names that fit at this zoom, each cut to the room there is, off the places taken already. Those of blocks that start a flow come first and may
 * reach over their neighbours where it is too narrow for two, or where those show no names; the others keep to the free ground beside their block.
 */
export function labelsOf(
  blocks: readonly DrawnBlock[],
  zoom: number,
  widthOf: (text: string) => number,
  taken: readonly Box[] = [],
): Label[] {
  const labels: Label[] = []
  const names = createRows()
  for (const box of taken) names.add(box)
  const edges = createRows()
  const bottomOf = ({ y, shape }: DrawnBlock) => (y + shape.height) * zoom
  for (const block of blocks) {
    const left = block.x * zoom
    edges.add({ left, right: left, top: block.y * zoom, bottom: bottomOf(block) })
  }

  function put(block: DrawnBlock, isStart: boolean): void {
    const left = block.x * zoom
    for (const [index, text] of linesOf(block).entries()) {
      const top = block.y * zoom + index * LINE
      const place = { left, top, bottom: top + LINE }
      if (index > 0 && place.bottom > bottomOf(block)) return
      const wanted = widthOf(text) + 2 * INSET
      const beside = edges.room(place) - 2
      const width = Math.min(wanted, names.room(place), isStart && beside < SHARED ? START : beside)
      if (width < Math.min(wanted, SHORTEST)) return
      const label = { ...place, right: left + width, block, text, isTitle: index === 0 }
      labels.push(label)
      names.add(label)
    }
  }
  const starts = new Set(blocks.filter(startsFlow))
  for (const block of starts) put(block, true)
  for (const block of blocks) if (!starts.has(block)) put(block, false)
  for (const label of labels) {
    if (!starts.has(label.block)) continue
    const wanted = Math.min(START, widthOf(label.text) + 2 * INSET)
    const free = names.room({ ...label, left: label.right }) - 2
    label.right = Math.max(label.right, Math.min(label.left + wanted, label.right + free))
  }
  return labels
}

const titlesIn = (frames: readonly DrawnBlock[], zoom: number): Box[] =>
  titlesOf(frames, zoom).map(({ box: { left, top, right, bottom } }) => ({
    ...{ left: left * zoom, top: top * zoom },
    ...{ right: right * zoom, bottom: bottom * zoom },
  }))

/** Over all blocks, in the size of the window's own letters. */
export function createBlockNames() {
  const widths = new Map<string, number>()
  const cuts = new Map<string, string>()
  let labels: Label[] = []

  function paint(brush: Brush, blocks: readonly DrawnBlock[], zoom: number, colors: TypeColors): void {
    const widthOf = (text: string): number => {
      let width = widths.get(text)
      if (width === undefined) widths.set(text, (width = brush.measureText(text).width))
      return width
    }
    /** The text, or as much of it as there is room for. */
    const cut = (text: string, room: number): string => {
      if (widthOf(text) < room + 1) return text
      const key = `${Math.floor(room)} ${text}`
      let short = cuts.get(key)
      if (short === undefined) {
        short = text
        while (short && widthOf(`${short}…`) > room) short = short.slice(0, -1).trimEnd()
        cuts.set(key, (short += '…'))
      }
      return short
    }

    brush.save()
    brush.scale(1 / zoom, 1 / zoom)
    brush.font = FONT
    brush.textBaseline = 'middle'
    const [frames, solid] = [blocks.filter(isFrame), blocks.filter((block) => !isFrame(block))]
    labels = labelsOf(solid, zoom, widthOf, titlesIn(frames, zoom))
    for (const { block, isTitle, left, top, right, bottom } of labels) {
      brush.fillStyle = isTitle ? headFill(block.record, colors) : '#1f2123'
      brush.fillRect(left + EDGE * zoom, top + EDGE * zoom, right - left, bottom - top)
    }
    for (const isTitle of [true, false]) {
      brush.fillStyle = isTitle ? '#fff' : '#b9bfc8'
      for (const label of labels) {
        if (label.isTitle !== isTitle) continue
        const room = label.right - label.left - 2 * INSET
        brush.fillText(cut(label.text, room), label.left + INSET, label.top + LINE / 2 + 0.5)
      }
    }
    brush.restore()
  }
  return {
    paint,
    /** The block whose name lies at a canvas point: there it can be held. */
    at({ x, y }: Point, zoom: number): string | null {
      const [left, top] = [x * zoom, y * zoom]
      const isThere = (box: Box) => left >= box.left && left <= box.right && top >= box.top && top <= box.bottom
      return labels.find(isThere)?.block.guid ?? null
    },
  }
}
