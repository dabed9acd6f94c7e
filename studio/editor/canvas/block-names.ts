import { beginOf } from '#libs/letters'
import { textOf } from '#libs/values'
import type { TypeColors } from '#core/blueprints/block-colors'
import { commentsOf } from '../model/comments'
import { headHeight, rowPlace } from '../model/block-shape'
import { isNamedFunction } from '../model/setting-rows/type-groups'
import type { Point } from '../model/wire-path'
import { SANS } from '../ground/letters'
import { TITLED, titlesOf } from './frame-titles'
import { findOverlapping } from './overlaps'
import { FAR } from './overview'
import { strengthOf, type Brush } from './paint'
import { BODY, bodyFill, type CardSize, DETAILED, EDGE, headFill, isFrame, PIN, TITLE } from './paint-blocks'
import type { Box, DrawnBlock } from './scene'
import { NAME } from './title-letters'

// In window pixels: letters of another size at every step of a zoom would be drawn anew each time.
const FONT = `500 ${NAME}px ${SANS}`
const LINE = 13
const INSET = 4
const GAP = 2
/** Less of a name tells nothing. */
const SHORTEST = 40
/** So much of its name the start of a flow shows, if need be over its neighbours. */
const START = 180
/** In front of the start of a flow: what stands there belongs to another one. */
const APART = 10
/** There it is led to. */
const ARROW = 8
const LONGEST = 260
/** So many lines from its top a block has for its name, and for what was chosen in it. */
const ROWS = 3
/** In letters: no name has room for more. */
const READ = 60

/** Names stand at the top of their blocks, and as these get larger come to where their elements will have them. */
function placeAt(zoom: number): { inset: number; down: number } {
  const share = Math.max(0, (zoom - DETAILED) / (TITLED - DETAILED))
  return {
    inset: INSET + share * (TITLE.left * TITLED - INSET),
    down: share * (TITLE.middle * TITLED - LINE / 2),
  }
}

/** One line of a block's name, in window pixels from the corner of the canvas. */
export interface Label extends Box {
  right: number
  readonly block: DrawnBlock
  readonly text: string
  readonly isTitle: boolean
  /** Its block can be as wide, down to its end: nothing stands beside it. */
  readonly isWhole: boolean
}

/** After these a name goes on in the next line: most functions have no blanks in theirs. */
const BREAKS = ' ._/'

/** In two lines of about the same length. */
function halves(text: string): string[] {
  const middle = text.length >> 1
  for (let away = 0; away < middle; away++)
    for (const cut of [middle + away, middle - away])
      if (BREAKS.includes(text[cut - 1]!)) return [text.slice(0, cut).trimEnd(), text.slice(cut)]
  return [text]
}

/** What a block is, and what people have chosen or typed in it: that tells one "Storage" from the next. */
function linesOf({ record, shape }: DrawnBlock): string[] {
  const [comment] = commentsOf(record)
  if (record.type === 'comment_warning_icon') return []
  if (record.type === 'comment_chat') return comment ? [textOf(comment.text).slice(0, READ)] : []
  const typed = shape.valueBox && textOf(record[shape.valueBox.field])
  if (typed && record.type.startsWith('comment_')) return [typed.slice(0, READ)]
  const chosen = typed || shape.settings.find((line) => !line.isLabel && !line.isEmpty && !line.isNeeded)?.text
  if (!chosen) return [shape.title]
  return isNamedFunction(record) ? [chosen] : [shape.title, chosen.slice(0, READ)]
}

const isFlow = ({ type }: { type: string }) => type === 'flow'
const isNote = ({ record }: DrawnBlock): boolean => record.type.startsWith('comment_')
const startsFlow = ({ shape }: DrawnBlock): boolean => shape.out.some(isFlow) && !shape.in.some(isFlow)

/** Finds what stands near a place of the window, so that not every box is held against every other. */
function createPlaces() {
  const squares = new Map<number, Box[]>()
  const SIDE = { width: 64, height: 2 * LINE }
  const isBeside = (box: Box, { top, bottom }: Pick<Box, 'top' | 'bottom'>) => box.top < bottom && box.bottom > top

  /** Looks at each square that this box touches, column by column. */
  function visit({ left, right, top, bottom }: Box, look: (key: number, x: number) => void): void {
    for (let column = Math.floor(left / SIDE.width); column * SIDE.width <= right; column++)
      for (let row = Math.floor(top / SIDE.height); row * SIDE.height < bottom; row++)
        look(column * 65536 + row, column * SIDE.width)
  }
  return {
    add(box: Box): void {
      visit(box, (key) => {
        const same = squares.get(key)
        if (same) same.push(box)
        else squares.set(key, [box])
      })
    },
    /** Where a name can begin within this box. */
    free(place: Box): number {
      let free = place.left
      visit({ ...place, left: place.left - GAP }, (key, x) => {
        if (free >= place.right || x > free) return
        for (const box of squares.get(key) ?? [])
          if (box.left <= free && box.right + GAP > free && isBeside(box, place)) free = box.right + GAP
      })
      return free < place.right ? free : place.left
    },
    /** How wide a box can be before it touches one of these on its right; 0 where it stands on one. */
    room(place: Omit<Box, 'right'>): number {
      const { left } = place
      let room = LONGEST
      visit({ ...place, right: left + LONGEST }, (key, x) => {
        if (x - left > room || !room) return
        for (const box of squares.get(key) ?? [])
          if (box.left - left < room && box.right > left && isBeside(box, place)) room = Math.max(0, box.left - left)
      })
      return room
    },
  }
}

const titlesIn = (frames: readonly DrawnBlock[], zoom: number): Box[] =>
  titlesOf(frames, zoom).map(({ box: { left, top, right, bottom } }) => ({
    left: left * zoom,
    top: top * zoom,
    right: right * zoom,
    bottom: bottom * zoom,
  }))

/**
 * The names that fit at this zoom, each cut to the room that those before it have left: first those of blocks that lie
 * over others, then those of blocks that start a flow. So far a name reaches:
 * - of a block in `over`, which lie over all others: to the next of them;
 * - of a block that starts a flow: over its neighbours, to the next flow;
 * - of any other: to the end of its block, and of the free ground beside it.
 *
 * No name leaves the frame that its block stands in, nor covers a block that lies over its own.
 */
export function labelsOf(
  blocks: readonly DrawnBlock[],
  zoom: number,
  widthOf: (text: string) => number,
  frames: readonly DrawnBlock[] = [],
  over: readonly DrawnBlock[] = [],
  overlapping: ReadonlySet<DrawnBlock> = findOverlapping(blocks),
): Label[] {
  const labels: Label[] = []
  const placed = placeAt(zoom)
  const { inset } = placed
  const names = createPlaces()
  for (const box of titlesIn(frames, zoom)) names.add(box)
  const starts = new Set(blocks.filter(startsFlow))
  const raised = new Set(over)
  const upper = new Set([...overlapping].filter((block) => !raised.has(block)))
  const edges = createPlaces()
  const flows = createPlaces()
  const lifted = createPlaces()
  const grounds = createPlaces()
  const leftOf = (block: DrawnBlock) => block.x * zoom - (starts.has(block) ? APART : GAP)
  const bottomOf = ({ y, shape }: DrawnBlock) => (y + shape.height) * zoom
  for (const block of blocks) {
    const left = leftOf(block)
    const edge = { left, right: left, top: block.y * zoom, bottom: bottomOf(block) }
    edges.add(edge)
    if (starts.has(block)) flows.add(edge)
    if (raised.has(block)) lifted.add(edge)
    grounds.add({ ...edge, right: (block.x + block.shape.width) * zoom })
  }

  /** The right and lower edge of the innermost frame around a block. */
  const endOf = ({ x, y, shape }: DrawnBlock): Point =>
    frames.reduce(
      (end, frame) => {
        const right = frame.x + frame.shape.width
        const bottom = frame.y + frame.shape.height
        const isWithin = frame.x <= x && right >= x + shape.width && frame.y <= y && bottom > y
        return isWithin ? { x: Math.min(end.x, right * zoom), y: Math.min(end.y, bottom * zoom) } : end
      },
      { x: Infinity, y: Infinity },
    )

  /** The first line reaches up to the block's top. What was typed into a block stands below its head, what was chosen in it. */
  function topOf({ y, shape }: DrawnBlock, line: number, isTitle: boolean, down: number): number {
    const below = line ? down + line * LINE : 0
    return y * zoom + (isTitle || shape.settings.length ? below : Math.max(below, headHeight(shape) * zoom))
  }

  /** A name that is wider than its block stands there in two lines, if these leave the pins free. */
  function titleOf(block: DrawnBlock, title: string, linesBelow: number): string[] {
    const { shape } = block
    if (isNote(block) || widthOf(title) + inset + 2 <= shape.width * zoom) return [title]
    const free = zoom < DETAILED ? shape.height : rowPlace(shape, 'in', 0).y - EDGE - PIN / 2
    return (2 + linesBelow) * LINE - GAP <= free * zoom ? halves(title) : [title]
  }

  /** How wide the card of a block can be whose name begins here. With pins it is no wider than its block. */
  function cardOf(block: DrawnBlock, place: Omit<Box, 'right'>): number {
    const own = (block.x + block.shape.width) * zoom - place.left
    if (zoom >= DETAILED) return own + GAP
    const beside = edges.room({ ...place, top: block.y * zoom, bottom: Math.max(place.bottom, bottomOf(block)) })
    return raised.has(block) || upper.has(block) ? Math.max(own, beside) : beside
  }

  /** How far a name reaches over its neighbours. */
  function reachOf(block: DrawnBlock, place: Omit<Box, 'right'>): number {
    if (zoom >= DETAILED) return 0
    if (raised.has(block)) return lifted.room(place)
    return starts.has(block) ? Math.min(START, flows.room(place)) : 0
  }

  /** Answers whether there was room on this line of the block. */
  function write(
    block: DrawnBlock,
    text: string,
    line: number,
    isTitle: boolean,
    wide = 0,
    down = placed.down,
  ): boolean {
    const right = (block.x + block.shape.width) * zoom
    const top = topOf(block, line, isTitle, down)
    const bottom = line ? top + LINE : top + down + LINE
    const free = names.free({ left: block.x * zoom, right, top, bottom })
    const place = { left: free, top, bottom }
    const needed = widthOf(text) + inset + INSET
    const least = Math.min(Math.max(needed, wide), SHORTEST)
    // Far out this is true of most blocks, and the other names are few: they are asked first.
    const between = names.room(place)
    if (between < least) return false
    const card = cardOf(block, place)
    const wanted = Math.max(needed, Math.min(wide, card))
    const whole = Math.min(wanted, between, Math.max(card, reachOf(block, place)))
    if (whole < least) return false
    const end = endOf(block)
    const below = bottom - bottomOf(block)
    if (line > 0 && below > 0 && (bottom > end.y || !grounds.room({ ...place, top: bottom - below }))) return false
    // At a frame's edge it begins further left instead, if nothing stands there.
    const moved = { ...place, left: end.x - whole }
    const hasRoom = () => names.room(moved) >= whole && grounds.room(moved) >= leftOf(block) - moved.left
    const left = moved.left < free && hasRoom() ? moved.left : free
    const width = Math.min(whole, end.x - left)
    if (width < least) return false
    const beyond = left + width - right
    const rest = { left: right, top: bottom, bottom: bottomOf(block) }
    const isWhole = isTitle && beyond > 0 && left === block.x * zoom && grounds.room(rest) >= beyond
    const label = { ...place, left, right: left + width, block, text, isTitle, isWhole }
    labels.push(label)
    names.add(label)
    return true
  }

  let hanging: Parameters<typeof write>[] = []
  function put(block: DrawnBlock): void {
    const [name, ...more] = linesOf(block)
    if (name === undefined) return
    const title = titleOf(block, name, more.length)
    const texts = [...title, ...more]
    // Both lines of a name are as wide, and without pins in the way its value too.
    const said = zoom < DETAILED ? texts : title
    const wide = Math.max(...said.map((text) => widthOf(text) + inset + INSET))
    const spare = (block.shape.height * zoom - texts.length * LINE) / 2
    const down = Math.max(title[1] ? placed.down - LINE / 2 : placed.down, Math.min(INSET / 2, Math.max(0, spare)))
    let shown = 0
    for (let line = 0; line < ROWS && shown < texts.length; line++) {
      const text = texts[shown]!
      const isTitle = shown < title.length
      const top = topOf(block, line, isTitle, down)
      if (line > 0 && top + LINE > bottomOf(block)) {
        // Under its name a value still reads as the block's.
        if (shown && top < bottomOf(block)) hanging.push([block, text, line, false, 0, down])
        return
      }
      // The next line may have more room.
      if (write(block, text, line, isTitle, isTitle ? wide : 0, down)) shown++
    }
  }
  function putAll(some: readonly DrawnBlock[]): void {
    for (const block of some) if (starts.has(block)) put(block)
    // Where letters are higher than blocks, the starts of flows and notes say what there is.
    for (const block of some) if (!starts.has(block) && (zoom >= FAR || isNote(block) || raised.has(block))) put(block)
    // What reaches out of its block at the bottom takes no name's place.
    for (const value of hanging) write(...value)
    hanging = []
  }
  /** Names of these blocks, and none of others on them. */
  function putAbove(some: readonly DrawnBlock[]): void {
    putAll(some)
    for (const { x, y, shape } of some)
      names.add({ left: x * zoom, top: y * zoom, right: (x + shape.width) * zoom, bottom: (y + shape.height) * zoom })
  }
  putAbove(over)
  for (const block of [...upper].toReversed()) putAbove([block])
  putAll(blocks.filter((block) => !raised.has(block) && !upper.has(block)))
  return labels
}

/** Over all blocks, in the size of the window's own letters. */
export function createBlockNames() {
  const widths = new Map<string, number>()
  const cuts = new Map<string, string>()
  let labels: Label[] = []
  const larger = new Map<DrawnBlock, CardSize>()

  const measure = (brush: Brush) => (text: string) => {
    let width = widths.get(text)
    if (width === undefined) widths.set(text, (width = brush.measureText(text).width))
    return width
  }

  /** Finds a place for each name, and how large the blocks are that grow with theirs. */
  function place(
    brush: Brush,
    blocks: readonly DrawnBlock[],
    zoom: number,
    over?: readonly DrawnBlock[],
    overlapping?: ReadonlySet<DrawnBlock>,
  ): void {
    brush.font = FONT
    const [frames, solid] = [blocks.filter(isFrame), blocks.filter((block) => !isFrame(block))]
    labels = labelsOf(solid, zoom, measure(brush), frames, over, overlapping)
    larger.clear()
    // The prepared picture has them as large as they are, and pins show where they end.
    if (zoom < FAR || zoom >= DETAILED) return
    for (const { block, isWhole, right, bottom } of labels) {
      const { width, height } = cardSize(block)
      const needed = { width: isWhole ? right / zoom - block.x : 0, height: bottom / zoom - block.y }
      if (needed.width > width || needed.height > height)
        larger.set(block, { width: Math.max(width, needed.width), height: Math.max(height, needed.height) })
    }
  }
  const cardSize = (block: DrawnBlock): CardSize => larger.get(block) ?? block.shape

  function paint(brush: Brush, zoom: number, colors: TypeColors): void {
    const widthOf = measure(brush)
    /** The text, or as much of it as there is room for. */
    const cut = (text: string, room: number): string => {
      if (widthOf(text) < room + 1) return text
      const key = `${Math.floor(room)} ${text}`
      let short = cuts.get(key)
      if (short === undefined) {
        short = text
        while (short && widthOf(`${short}…`) > room) short = beginOf(short, short.length - 1).trimEnd()
        cuts.set(key, (short += '…'))
      }
      return short
    }

    brush.save()
    brush.scale(1 / zoom, 1 / zoom)
    brush.font = FONT
    brush.textBaseline = 'middle'
    const { inset } = placeAt(zoom)
    const edge = EDGE * zoom
    for (const { block, isTitle, left, top, right, bottom } of labels) {
      const { width, height } = cardSize(block)
      const ends = { right: (block.x + width) * zoom - edge, bottom: (block.y + height) * zoom - edge }
      // A block of one colour is all the ground that a name in it needs.
      if (zoom < DETAILED && left >= block.x * zoom && right <= ends.right + 2 * edge && bottom <= ends.bottom + edge)
        continue
      brush.globalAlpha = strengthOf(block)
      if (!isTitle) {
        // Under a low block its body goes on; on its right the wires stay in sight where there are pins.
        brush.fillStyle = bodyFill(block.record, colors, zoom)
        const end = zoom < DETAILED ? Math.max(right, ends.right) : Math.min(right, ends.right)
        if (bottom > ends.bottom || zoom < DETAILED) {
          const from = zoom < DETAILED ? top : ends.bottom
          brush.fillRect(left + edge, from, end - left - edge, bottom - from)
        }
        continue
      }
      brush.fillStyle = headFill(block.record, colors)
      const end = zoom < DETAILED && right > ends.right + edge ? right + edge : ends.right
      const from = Math.max(top, block.y * zoom + edge)
      brush.fillRect(left + edge, from, end - left - edge, bottom - from)
      if (left <= block.x * zoom) continue
      // Its own head, which begins further left, would join it to the name in front of it.
      brush.fillStyle = BODY
      brush.fillRect(left + EDGE * zoom - GAP, top + EDGE * zoom, GAP, bottom - top)
    }
    paintStarts(brush, zoom)
    for (const isTitle of [true, false]) {
      brush.fillStyle = isTitle ? '#fff' : '#d5d9df'
      for (const label of labels) {
        if (label.isTitle !== isTitle) continue
        const room = label.right - label.left - inset - INSET
        brush.globalAlpha = strengthOf(label.block)
        brush.fillText(cut(label.text, room), label.left + inset, label.bottom - LINE / 2 + 0.5)
      }
    }
    brush.restore()
  }

  /** An arrow leads to each block that starts a flow. */
  function paintStarts(brush: Brush, zoom: number): void {
    brush.fillStyle = '#fff'
    for (const { block, isTitle, top, bottom } of labels) {
      const [left, middle] = [block.x * zoom, bottom - LINE / 2]
      if (!isTitle || top > block.y * zoom || !startsFlow(block)) continue
      brush.globalAlpha = strengthOf(block)
      brush.beginPath()
      brush.moveTo(left - ARROW, middle - ARROW / 2)
      brush.lineTo(left - 1, middle)
      brush.lineTo(left - ARROW, middle + ARROW / 2)
      brush.fill()
    }
  }

  return {
    place,
    cardSize,
    paint,
    /**
     * The block whose name lies at a canvas point: there it can be held. One without a name and pins is held by all that
     * is seen of it.
     */
    at({ x, y }: Point, zoom: number, under: string | null): string | null {
      const [left, top] = [x * zoom, y * zoom]
      const isThere = (box: Box) => left >= box.left && left <= box.right && top >= box.top && top <= box.bottom
      const named = labels.find(isThere)
      if (named) return named.block.guid
      return zoom < DETAILED && !labels.some(({ block }) => block.guid === under) ? under : null
    },
  }
}
