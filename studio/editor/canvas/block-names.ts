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
import { BODY, bodyFill, type CardSize, DETAILED, EDGE, headFill, isFrame, isNote, PIN, TITLE } from './paint-blocks'
import { createPlaces, GAP } from './places'
import { fitText } from './renderer/surface'
import { boxOf, type Box, type DrawnBlock } from './scene'
import { NAME } from './title-letters'

// Letters have one size in window pixels. With another at every step of a zoom they would be drawn anew each time.
const FONT = `500 ${NAME}px ${SANS}`
const LINE = 13
const INSET = 4
/** A name is left out where it has less room than this: a few letters tell nothing. */
const SHORTEST = 40
/** The start of a flow shows this much of its name, if need be over its neighbours. */
const START = 180
/** Free space before the start of a flow, since what stands there belongs to another flow. */
const APART = 10
/** Size of the arrow that leads to the start of a flow. */
const ARROW = 8
/** Below this zoom only frames, notes, starts of flows and selected blocks have names: few others would have room. */
const NAMED = 0.125
/** Lines above a frame's title in which the names of notes find their places. */
const NOTED = 3
/** Lines from a block's top that its name, and what was chosen in it, may take. */
const ROWS = 3
/** Letters of a typed text that are read at most: no name has room for more. */
const READ = 60

/** Names stand at the top of their blocks. While blocks get larger, names move to where the elements will show them. */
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
  /** Nothing is in the way beside the name, so its block can be painted as wide down to its bottom. */
  readonly isWhole: boolean
  /** The name stands above a frame's title that covers its block, which is painted around the name alone. */
  readonly isLifted?: boolean
}

/** One line of what a block says. */
interface Said {
  readonly text: string
  readonly isTitle: boolean
  /** The room that it needs to be whole, and the room that it takes if its block has it. */
  readonly needed: number
  readonly wide: number
  /** Where it begins, if there is room. */
  readonly begin: number
}

/** A name can be broken after these characters: most functions have no blanks in their names. */
const BREAKS = ' ._/'

/** Breaks a name into two lines of about the same length. */
function halves(text: string): string[] {
  const middle = text.length >> 1
  for (let away = 0; away < middle; away++)
    for (const cut of [middle + away, middle - away])
      if (BREAKS.includes(text[cut - 1]!)) return [text.slice(0, cut).trimEnd(), text.slice(cut)]
  return [text]
}

/** The row of the constant that a start says if nothing is chosen in it, such as how often it repeats; or else -1. */
const constantRow = (block: DrawnBlock): number =>
  startsFlow(block) && !block.shape.settings.length ? block.shape.in.findIndex((pin) => pin.inline) : -1

const readable = (text: string): string => (text.length > READ ? `${beginOf(text, READ)}…` : text)

/** A block's name, and below it what people have chosen or typed: that tells one "Storage" from the next. */
function linesOf(block: DrawnBlock): string[] {
  const { record, shape } = block
  const { name } = shape.fromAfar
  const [comment] = commentsOf(record)
  if (record.type === 'comment_warning_icon') return []
  if (record.type === 'comment_chat') return comment ? [readable(textOf(comment.text))] : []
  const typed = shape.valueBox && textOf(record[shape.valueBox.field])
  if (typed && record.type.startsWith('comment_')) return [readable(typed)]
  const set = shape.settings.find((line) => !line.isLabel && !line.isEmpty && !line.isNeeded && !('value' in line))
  const chosen = typed || set?.text || textOf(shape.in[constantRow(block)]?.inline?.value)
  return !chosen || isNamedFunction(record) ? [name] : [name, readable(chosen)]
}

/** Pins show where a block ends, so it is painted no larger than it is. Notes have none. */
const showsPins = (block: DrawnBlock, zoom: number) => zoom >= DETAILED && !isNote(block)

const isFlow = ({ type }: { type: string }) => type === 'flow'
const startsFlow = ({ shape }: DrawnBlock): boolean => shape.out.some(isFlow) && !shape.in.some(isFlow)

/** A box of the canvas in window pixels. */
const scaled = ({ left, top, right, bottom }: Box, zoom: number): Box => ({
  left: left * zoom,
  top: top * zoom,
  right: right * zoom,
  bottom: bottom * zoom,
})

/**
 * The names that fit at this zoom. Each is cut to the room that those before it have left: names of blocks that lie
 * over others come first, then those of blocks that start a flow. How far a name reaches:
 * - of a block in `over`, which lie over all others: to the next of them;
 * - of a block that starts a flow: over its neighbours, to the next flow, and where all have names to a refused block;
 * - of any other: to the end of its block, and of the free ground beside it.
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
  const titles = titlesOf(frames, zoom).map(({ box }) => scaled(box, zoom))
  for (const box of titles) names.add(box)
  const starts = new Set(blocks.filter(startsFlow))
  const raised = new Set(over)
  const upper = new Set([...overlapping].filter((block) => !raised.has(block)))
  const edges = createPlaces()
  const flows = createPlaces()
  const lifted = createPlaces()
  const grounds = createPlaces()
  const leftOf = (block: DrawnBlock) => block.x * zoom - (starts.has(block) ? APART : GAP)
  const bottomOf = ({ y, shape }: DrawnBlock) => (y + shape.height) * zoom
  const placeOf = (block: DrawnBlock): Box => scaled(boxOf(block), zoom)
  for (const block of blocks) {
    const left = leftOf(block)
    const edge = { left, right: left, top: block.y * zoom, bottom: bottomOf(block) }
    edges.add(edge)
    if (starts.has(block) || (block.shape.invalid && zoom >= NAMED)) flows.add(edge)
    if (raised.has(block)) lifted.add(edge)
    grounds.add({ ...edge, right: (block.x + block.shape.width) * zoom })
  }

  /** The edges of the innermost frame around a block. */
  function frameOf({ x, y, shape }: DrawnBlock): Omit<Box, 'top'> {
    let [left, right, bottom] = [-Infinity, Infinity, Infinity]
    for (const frame of frames) {
      const [end, low] = [frame.x + frame.shape.width, frame.y + frame.shape.height]
      if (frame.x > x || end < x + shape.width || frame.y > y || low <= y) continue
      left = Math.max(left, frame.x * zoom)
      right = Math.min(right, end * zoom)
      bottom = Math.min(bottom, low * zoom)
    }
    return { left, right, bottom }
  }

  /** The pin beside which its constant stands, where pins are drawn. */
  function pinBeside(block: DrawnBlock): Point | undefined {
    const row = zoom < DETAILED ? -1 : constantRow(block)
    return row < 0 ? undefined : rowPlace(block.shape, 'in', row)
  }

  /** The top of a line. A typed text stands below the block's head, a chosen value in it. */
  function topOf(block: DrawnBlock, line: number, isTitle: boolean, down: number): number {
    const { y, shape } = block
    const below = line ? down + line * LINE : 0
    const pin = isTitle ? undefined : pinBeside(block)
    if (pin) return y * zoom + Math.max(below, pin.y * zoom - LINE / 2)
    return y * zoom + (isTitle || shape.settings.length ? below : Math.max(below, headHeight(shape) * zoom))
  }

  /** A name that is wider than its block stands in two lines, if these leave the pins free or have free ground below. */
  function titleOf(block: DrawnBlock, title: string, linesBelow: number): string[] {
    const { shape } = block
    const isNoteAfar = isNote(block) && zoom < DETAILED
    if (isNoteAfar || widthOf(title) + inset + 2 <= shape.width * zoom) return [title]
    const free = zoom < DETAILED ? shape.height : rowPlace(shape, 'in', 0).y - EDGE - PIN / 2
    const canHang = () => !linesBelow && widthOf(title) > SHORTEST && isCut(block, title) && hangs(block)
    const hasRoom = (2 + linesBelow) * LINE - GAP <= free * zoom || canHang()
    return hasRoom ? halves(title) : [title]
  }

  /** Whether a block's title has too little room in one line. */
  function isCut(block: DrawnBlock, title: string): boolean {
    const [left, top] = [block.x * zoom, block.y * zoom]
    return widthOf(title) + inset + INSET > cardOf(block, { left, top, bottom: top + LINE })
  }

  /** Whether the second line of a low block's title can reach out of it, into free ground. */
  function hangs(block: DrawnBlock): boolean {
    if (zoom >= DETAILED || starts.has(block)) return false
    const { left, top, right, bottom } = placeOf(block)
    const below = { left, top: bottom, bottom: top + 2 * LINE }
    const isFree = [grounds, names].every((places) => places.room(below) >= right - left)
    return isFree && below.bottom <= frameOf(block).bottom
  }

  let asked = { left: NaN, top: 0, bottom: 0, room: 0 }
  /** How wide a block's card can be if its name begins here. Where pins are drawn it is no wider than the block. */
  function cardOf(block: DrawnBlock, place: Omit<Box, 'right'>): number {
    const own = (block.x + block.shape.width) * zoom - place.left
    if (showsPins(block, zoom)) return own + GAP
    const whole = { left: place.left, top: block.y * zoom, bottom: Math.max(place.bottom, bottomOf(block)) }
    // Each line of a name asks for the same card.
    const isSame = whole.left === asked.left && whole.top === asked.top && whole.bottom === asked.bottom
    if (!isSame) asked = { ...whole, room: edges.room(whole) }
    return raised.has(block) || upper.has(block) ? Math.max(own, asked.room) : asked.room
  }

  /** How far a name reaches over its neighbours. */
  function reachOf(block: DrawnBlock, place: Omit<Box, 'right'>): number {
    if (zoom >= DETAILED) return 0
    if (raised.has(block)) return lifted.room(place)
    return starts.has(block) ? Math.min(START, flows.room(place)) : 0
  }

  /** Writes a text on this line of the block. Answers whether there was room. */
  function write(block: DrawnBlock, { text, isTitle, needed, wide, begin }: Said, line: number, down: number): boolean {
    const right = (block.x + block.shape.width) * zoom
    const top = topOf(block, line, isTitle, down)
    const bottom = line ? top + LINE : top + down + LINE
    const pin = isTitle ? undefined : pinBeside(block)
    const start = pin ? pin.x + PIN / 2 - EDGE : 0
    const free = names.free({ left: Math.max(begin, (block.x + start) * zoom), right, top, bottom })
    const place = { left: free, top, bottom }
    const least = Math.min(needed, SHORTEST)
    // Room between names is asked first: it is quick to find, and far out most texts fail here.
    const between = names.room(place)
    if (between < least) return false
    const card = cardOf(block, place)
    const reach = Math.max(card, reachOf(block, place))
    const wanted = Math.max(needed, Math.min(wide, raised.has(block) ? reach : card))
    const whole = Math.min(wanted, between, reach)
    if (whole < least) return false
    const frame = frameOf(block)
    const below = bottom - bottomOf(block)
    if (line > 0 && below > 0 && (bottom > frame.bottom || !grounds.room({ ...place, top: bottom - below })))
      return false
    // At a frame's edge it begins further left instead, if nothing stands there: its block is painted as wide.
    const moved = { ...place, left: Math.max(frame.left, frame.right - whole) }
    const hasRoom = () =>
      names.room(moved) >= frame.right - moved.left &&
      grounds.room({ ...moved, bottom: Math.max(bottom, bottomOf(block)) }) >= leftOf(block) - moved.left
    const left = moved.left < free && hasRoom() ? moved.left : free
    const width = Math.min(whole, frame.right - left)
    if (width < least) return false
    const beyond = left + width - right
    const rest = { left: right, top: bottom, bottom: bottomOf(block) }
    const others = raised.has(block) ? lifted : grounds
    const isWhole = isTitle && left <= block.x * zoom && (beyond <= 0 || others.room(rest) >= beyond)
    const label = { ...place, left, right: left + width, block, text, isTitle, isWhole }
    labels.push(label)
    names.add(label)
    return true
  }

  /**
   * The lines that are written. Where a block's title would be cut, what was chosen in it stands there instead: which
   * function it runs, and not that it runs one.
   */
  function saidOf(block: DrawnBlock): string[] {
    const lines = linesOf(block)
    const [title = '', ...chosen] = lines
    if (!chosen.length || isNote(block) || starts.has(block)) return lines
    return isCut(block, title) && titleOf(block, title, chosen.length).length === 1 ? chosen : lines
  }

  /**
   * From afar a frame's title covers the notes right above it. Their names stand over that title then, each on the line
   * that has most room. Answers whether the title is in the note's way.
   */
  function liftNote(block: DrawnBlock, text: string): boolean {
    if (zoom >= DETAILED) return false
    const { left, right, top } = placeOf(block)
    const own = top + Math.max(placed.down, INSET / 2) + LINE
    let lowest = own
    const isInWay = (title: Box) =>
      title.left < right && title.right > left && title.top < lowest && title.bottom > lowest - LINE
    for (let title = titles.find(isInWay); title; title = titles.find(isInWay)) lowest = title.top
    if (lowest === own) return false
    const needed = widthOf(text) + inset + INSET
    const places = Array.from({ length: NOTED }, (_, line) => {
      const place = { left, top: lowest - (line + 1) * LINE, bottom: lowest - line * LINE }
      return { ...place, right: left + Math.min(needed, names.room(place), edges.room(place)) }
    })
    const place = places.toSorted((one, other) => other.right - one.right)[0]!
    if (place.right - left < Math.min(needed, SHORTEST)) return true
    const label = { ...place, block, text, isTitle: true, isWhole: false, isLifted: true }
    labels.push(label)
    names.add(label)
    return true
  }

  let hanging: Parameters<typeof write>[] = []
  function put(block: DrawnBlock): void {
    const [name, ...more] = saidOf(block)
    if (name === undefined || (isNote(block) && liftNote(block, name))) return
    const title = titleOf(block, name, more.length)
    const texts = [...title, ...more]
    const widths = texts.map((text) => widthOf(text) + inset + INSET)
    // Both lines of a name are as wide as the longer one. Where no pins are in the way, so is the value below.
    const longer = Math.max(...widths.slice(0, title.length))
    const wide = zoom < DETAILED ? Math.max(...widths) : longer
    const spare = (block.shape.height * zoom - texts.length * LINE) / 2
    const down = Math.max(title[1] ? placed.down - LINE / 2 : placed.down, Math.min(INSET / 2, Math.max(0, spare)))
    // All lines begin below each other, behind the longest name that reaches over them.
    const { left, top, right, bottom } = placeOf(block)
    const lines = zoom < DETAILED ? texts.length : title.length
    const low = Math.min(bottom, top + down + lines * LINE)
    const free = lines > 1 ? names.free({ left, right, top, bottom: low }) : left
    const begin = free > left && edges.room({ left: free, top, bottom }) < Math.min(longer, SHORTEST) ? left : free
    let shown = 0
    for (let line = 0; line < ROWS && shown < texts.length; line++) {
      const isTitle = shown < title.length
      const said = {
        text: texts[shown]!,
        isTitle,
        needed: isTitle ? longer : widths[shown]!,
        wide: isTitle ? wide : 0,
        begin,
      }
      const top = topOf(block, line, isTitle, down)
      if (line > 0 && top + LINE > bottom && !(isTitle && shown)) {
        // A value may reach out of its block at the bottom, as a name does: under that it still reads as the block's.
        if (shown && top < bottom) hanging.push([block, said, line, down])
        return
      }
      // The next line may have more room.
      if (write(block, said, line, down)) shown++
    }
  }
  function putAll(some: readonly DrawnBlock[]): void {
    for (const block of some) if (starts.has(block)) put(block)
    for (const block of some)
      if (!starts.has(block) && (zoom >= NAMED || isNote(block) || raised.has(block))) put(block)
    // Values that reach out of their blocks come last, so that they take no name's place.
    for (const value of hanging) write(...value)
    hanging = []
  }
  /** Places the names of these blocks, and keeps other names off the blocks themselves. */
  function putAbove(some: readonly DrawnBlock[]): void {
    putAll(some)
    for (const block of some) names.add(placeOf(block))
  }
  putAbove(over)
  // A selected block covers its neighbours as far as its name reaches.
  for (const { block, left, right, isWhole } of labels) if (isWhole) names.add({ ...placeOf(block), left, right })
  for (const block of [...upper].toReversed()) putAbove([block])
  putAll(blocks.filter((block) => !raised.has(block) && !upper.has(block)))
  return labels
}

const holds = (block: Point, { width, height, before = 0, above = 0 }: CardSize, { x, y }: Point): boolean =>
  x >= block.x - before && x <= block.x + width && y >= block.y - above && y <= block.y + height

type Places = ReadonlyMap<DrawnBlock, Point>

/** Names that go along with the blocks in `over`, which have left their places. Others end where these lie now. */
function carry(placed: readonly Label[], places: Places, over: readonly DrawnBlock[], zoom: number): Label[] {
  const raised = new Set(over)
  const lifted = createPlaces()
  for (const block of over) {
    const place = scaled(boxOf(block), zoom)
    lifted.add({ ...place, left: place.left - GAP })
  }
  const carried: Label[] = []
  const others: Label[] = []
  for (const label of placed) {
    const { block, left, top, right, bottom } = label
    const { x, y } = places.get(block)!
    const [along, down] = [(block.x - x) * zoom, (block.y - y) * zoom]
    if (!along && !down && !raised.has(block)) {
      others.push(label)
      continue
    }
    const moved = { ...label, left: left + along, right: right + along, top: top + down, bottom: bottom + down }
    carried.push(moved)
    lifted.add(moved)
  }
  for (const label of others) {
    const room = lifted.room(label)
    if (room >= label.right - label.left) carried.push(label)
    else if (room >= SHORTEST) carried.push({ ...label, right: label.left + room })
  }
  return carried
}

/** Paints the names of blocks over all blocks, in the size of the window's own letters. */
export function createBlockNames() {
  const widths = new Map<string, number>()
  const cuts = new Map<string, string>()
  let labels: Label[] = []
  /** The names as they were last placed, and where the blocks stood then, if some could be dragged. */
  let placed = { labels, zoom: 0, places: new Map() as Places }
  /** Where the first of the blocks that lie over all others was painted last. */
  let hand: { readonly block?: DrawnBlock; readonly x?: number; readonly y?: number } = {}
  /** Blocks that start a flow, each with the first line of its name if that had room. */
  let starts: readonly { readonly block: DrawnBlock; readonly name?: Label }[] = []
  const larger = new Map<DrawnBlock, CardSize>()
  /** The ground that selected blocks cover. */
  let covered = createPlaces()

  const measure = (brush: Brush) => (text: string) => {
    let width = widths.get(text)
    if (width === undefined) widths.set(text, (width = brush.measureText(text).width))
    return width
  }

  /** Whether the blocks in `over` have moved since the last picture, and all others stand where they stood. */
  function isDrag(blocks: readonly DrawnBlock[], zoom: number, over: readonly DrawnBlock[]): boolean {
    const [block] = over
    const isMoving = block && block === hand.block && (block.x !== hand.x || block.y !== hand.y)
    hand = { block, x: block?.x, y: block?.y }
    if (!isMoving || zoom !== placed.zoom) return false
    const moved = new Set(over)
    return blocks.every((block) => {
      const place = placed.places.get(block)
      return place && (moved.has(block) || (place.x === block.x && place.y === block.y))
    })
  }

  /**
   * Finds a place for each name, and the size of blocks that grow with their names. While blocks are dragged their names
   * only go along, since finding places for all takes a quarter of a frame. As soon as the hand rests they are found.
   */
  function place(
    brush: Brush,
    blocks: readonly DrawnBlock[],
    zoom: number,
    over: readonly DrawnBlock[] = [],
    overlapping?: ReadonlySet<DrawnBlock>,
  ): void {
    brush.font = FONT
    const [frames, solid] = [blocks.filter(isFrame), blocks.filter((block) => !isFrame(block))]
    if (isDrag(solid, zoom, over)) labels = carry(placed.labels, placed.places, over, zoom)
    else {
      labels = labelsOf(solid, zoom, measure(brush), frames, over, overlapping)
      const stand = over.length ? solid : []
      placed = { labels, zoom, places: new Map(stand.map((block) => [block, { x: block.x, y: block.y }])) }
    }
    const names = new Map(labels.toReversed().map((label) => [label.block, label]))
    starts = solid.filter(startsFlow).map((block) => ({ block, name: names.get(block) }))
    larger.clear()
    const raised = new Set(over)
    for (const { block, isWhole, isLifted, left, right, top, bottom } of labels) {
      const [end, low] = [right / zoom - block.x, bottom / zoom - block.y]
      if (isLifted) larger.set(block, { above: block.y - top / zoom, width: end, height: low })
      // Further out the prepared picture shows blocks in their own size, but for the outlines of selected ones.
      if (isLifted || (zoom < FAR && !raised.has(block)) || showsPins(block, zoom)) continue
      const { width, height, before = 0 } = cardSize(block)
      const reach = isWhole ? block.x - left / zoom : 0
      if (reach > before || (isWhole && end > width) || low > height)
        larger.set(block, {
          before: Math.max(before, reach),
          width: isWhole ? Math.max(width, end) : width,
          height: Math.max(height, low),
        })
    }
    covered = createPlaces()
    for (const block of over) {
      const { width, height, before = 0 } = cardSize(block)
      const { x, y } = block
      covered.add(scaled({ left: x - before, top: y, right: x + width, bottom: y + height }, zoom))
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
      if (short === undefined) cuts.set(key, (short = fitText(brush, text, room)))
      return short
    }

    brush.save()
    brush.scale(1 / zoom, 1 / zoom)
    brush.font = FONT
    brush.textBaseline = 'middle'
    const { inset } = placeAt(zoom)
    const edge = EDGE * zoom
    for (const { block, isTitle, left, top, right, bottom } of labels) {
      const { width, height, before = 0, above = 0 } = cardSize(block)
      const begin = { left: (block.x - before) * zoom, top: (block.y - above) * zoom }
      const ends = { right: (block.x + width) * zoom - edge, bottom: (block.y + height) * zoom - edge }
      // A name that lies within its block needs no ground of its own: the block has one colour there.
      const isWithin = left >= begin.left - edge && top >= begin.top && right <= ends.right + 2 * edge
      if (zoom >= FAR && zoom < DETAILED && isWithin && bottom <= ends.bottom + edge) continue
      brush.globalAlpha = strengthOf(block)
      if (!isTitle) {
        // Under a low block its body goes on. On its right the wires stay in sight where there are pins.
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
      const from = top < begin.top ? top : Math.max(top, begin.top + edge)
      brush.fillRect(left + edge, from, end - left - edge, bottom - from)
      if (left <= block.x * zoom) continue
      // A gap before the name: the block's own head begins further left, and would join it to the name in front.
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

  /** An arrow leads to each block that starts a flow, or to its name where that begins further left. */
  function paintStarts(brush: Brush, zoom: number): void {
    brush.fillStyle = '#fff'
    for (const { block, name } of starts) {
      // Another name stands in front of its own.
      if (name && name.top > block.y * zoom) continue
      const left = Math.min(name?.left ?? Infinity, block.x * zoom)
      const middle = name ? name.bottom - LINE / 2 : (block.y + block.shape.height / 2) * zoom
      const place = { left: left - ARROW, top: middle - ARROW / 2, bottom: middle + ARROW / 2 }
      if (covered.room(place) < ARROW - 1) continue
      brush.globalAlpha = strengthOf(block)
      brush.beginPath()
      brush.moveTo(place.left, place.top)
      brush.lineTo(left - 1, middle)
      brush.lineTo(place.left, place.bottom)
      brush.fill()
    }
  }

  return {
    place,
    cardSize,
    paint,
    /** The block whose name lies at a canvas point. Where no pins are painted, a block is held by all of its card. */
    at(point: Point, zoom: number, under: string | null): string | null {
      const [left, top] = [point.x * zoom, point.y * zoom]
      const isThere = (box: Box) => left >= box.left && left <= box.right && top >= box.top && top <= box.bottom
      const named = labels.find(isThere)
      if (named) return named.block.guid
      if (zoom >= DETAILED) return null
      // A card that has grown with its name lies over whatever it reaches.
      const grown = [...larger].find(([block, card]) => holds(block, card, point) && !holds(block, block.shape, point))
      return grown?.[0].guid ?? under
    },
  }
}
