import type { BlockChange, Blocks } from '../ground/blocks'
import { pinPlace, sizeOf, type BlockShape } from '../model/block-shape'
import { CENTER_POINT, type ActionRecord, type LineRecord, type Position, type WireEntry } from '../model/records'
import type { Point } from '../model/wire-path'
import { isWire, lineKey } from '../model/wires'
import type { Shapes } from '../ground/shapes'

/** One block as it is drawn now. While it is dragged, its place differs from that in its record. */
export interface DrawnBlock extends Point {
  readonly guid: string
  /** Counts blocks in the order in which they came to the canvas. */
  readonly order: number
  record: ActionRecord
  x: number
  y: number
  readonly shape: BlockShape
  readonly lines: Set<DrawnLine>
}

export interface DrawnLine extends LineRecord {
  readonly from: DrawnBlock
  readonly to: DrawnBlock
  /** The wire's ends, from the corners of their blocks; unknown until it is drawn. */
  ends: { readonly from: Point; readonly to: Point } | null
}

/** A box in canvas pixels. */
export interface Box {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** No block but a frame is larger than this, so far ones can be left out without working out their shapes. */
const LARGEST = 1500

export interface SceneOptions {
  blocks: Pick<Blocks, 'onChange'>
  shapes: Pick<Shapes, 'of' | 'onChange'>
  /** Called when something looks different. */
  changed(): void
  /** Called when a block stands elsewhere than before. */
  moved(block: DrawnBlock): void
  /** Whether a block is neither drawn nor in anybody's way. */
  isGone?(record: ActionRecord): boolean
  /** Whether a block lies over its neighbours. */
  isRaised?(guid: string): boolean
}

/** Blocks and wires as flat lists for drawing and finding. They follow the records; nobody redraws a wire by hand. */
export function createScene(options: SceneOptions) {
  const { blocks, shapes, changed, moved, isGone = () => false, isRaised = () => false } = options
  const drawn = new Map<string, DrawnBlock>()
  const lines = new Map<string, DrawnLine>()
  const frames = new Set<DrawnBlock>()
  /** Places of dragged blocks at the start of the drag. A colleague's change doesn't pull a block out of the hand. */
  const taken = new Map<string, Position>()
  let order = 0
  let edition = 0

  /** Frames lie under all other blocks, raised blocks over them. */
  const levelOf = ({ guid, record }: DrawnBlock) => (record.type === 'group' ? 0 : isRaised(guid) ? 2 : 1)
  const liesOver = (one: DrawnBlock, other: DrawnBlock) => (levelOf(one) - levelOf(other) || fromBelow(one, other)) > 0

  const positionOf = ({ guid, record }: DrawnBlock): Position =>
    taken.get(guid) ?? record.position ?? [CENTER_POINT, CENTER_POINT]

  function place(block: DrawnBlock, dx = 0, dy = 0): void {
    const [top, left] = positionOf(block)
    block.x = left + dx
    block.y = top + dy
    moved(block)
  }

  function putBlock(guid: string, record: ActionRecord): void {
    let block = drawn.get(guid)
    if (!block) {
      block = {
        guid,
        order: order++,
        record,
        x: 0,
        y: 0,
        lines: new Set(),
        get shape() {
          return shapes.of(guid)
        },
      }
      drawn.set(guid, block)
    }
    block.record = record
    if (record.type === 'group') frames.add(block)
    if (!taken.has(guid)) place(block)
  }

  function dropLines(block: DrawnBlock): void {
    for (const line of block.lines) {
      line.from.lines.delete(line)
      line.to.lines.delete(line)
      lines.delete(lineKey(line.from_action, line.to_action, line.pin))
    }
  }

  /** Whether the wire was found from its other block already. Most blocks have few wires, so a loop is quickest. */
  function isDrawnAlready(from: DrawnBlock, to: DrawnBlock, { out_id, in_id }: WireEntry): boolean {
    for (const line of from.lines.size < to.lines.size ? from.lines : to.lines)
      if (
        line.from === from &&
        line.to === to &&
        (line.from_id ?? '') === (out_id ?? '') &&
        (line.to_id ?? '') === (in_id ?? '')
      )
        return true
    return false
  }

  function putLine(source: string, target: string, pin: WireEntry): void {
    const [from, to] = [drawn.get(source), drawn.get(target)]
    if (!from || !to || isDrawnAlready(from, to, pin)) return
    const { type, out_id, in_id } = pin
    const line = {
      from,
      to,
      pin,
      type,
      from_action: source,
      to_action: target,
      from_id: out_id,
      to_id: in_id,
      ends: null,
    }
    lines.set(lineKey(source, target, pin), line)
    from.lines.add(line)
    to.lines.add(line)
  }

  function follow(changes: readonly BlockChange[]): void {
    for (const { guid, after } of changes) {
      const isDrawn = after && !isGone(after)
      if (isDrawn) putBlock(guid, after)
      const block = drawn.get(guid)
      if (block) dropLines(block)
      if (isDrawn) continue
      drawn.delete(guid)
      taken.delete(guid)
      if (block) frames.delete(block)
    }
    edition++
    for (const { guid, after } of changes) {
      for (const pin of after?.out_pins ?? []) if (isWire(pin)) putLine(guid, pin.action_guid, pin)
      for (const pin of after?.in_pins ?? []) if (isWire(pin)) putLine(pin.action_guid, guid, pin)
    }
    changed()
  }

  const stops = [
    blocks.onChange(follow),
    shapes.onChange((guids) => {
      for (const guid of guids) for (const line of drawn.get(guid)?.lines ?? []) line.ends = null
      edition++
      changed()
    }),
  ]

  return {
    blocks: drawn as ReadonlyMap<string, DrawnBlock>,
    lines: lines as ReadonlyMap<string, DrawnLine>,
    frames: frames as ReadonlySet<DrawnBlock>,
    /** Grows with each change of anything that isn't being dragged. */
    get edition() {
      return edition
    },
    /** Whether the block is being dragged. */
    isHeld: (guid: string): boolean => taken.has(guid),

    /** The wires of blocks that are being dragged: they move along. */
    heldLines: (): ReadonlySet<DrawnLine> => new Set([...taken.keys()].flatMap((guid) => [...drawn.get(guid)!.lines])),

    /**
     * Moves drawn blocks by a distance from where they were taken; their records follow when the gesture ends. Without
     * a distance the blocks are let go, and stand where their records say.
     */
    move(guids: Iterable<string>, dx: number, dy: number): void {
      for (const guid of guids) {
        const block = drawn.get(guid)
        if (!block) continue
        if (taken.has(guid) !== Boolean(dx || dy)) edition++
        if (dx || dy) taken.set(guid, positionOf(block))
        else taken.delete(guid)
        place(block, dx, dy)
      }
      changed()
    },

    /** The box around all blocks; null if there are none. */
    bounds(): Box | null {
      let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
      for (const block of drawn.values()) {
        const { x, y, record } = block
        left = Math.min(left, x)
        top = Math.min(top, y)
        // As in `blocksIn`, most shapes needn't be worked out for this.
        const [width, height] = [Math.max(LARGEST, record.width ?? 0), Math.max(LARGEST, record.height ?? 0)]
        if (x + width <= right && y + height <= bottom) continue
        right = Math.max(right, x + block.shape.width)
        bottom = Math.max(bottom, y + block.shape.height)
      }
      return drawn.size ? { left, top, right, bottom } : null
    },

    blocksIn({ left, top, right, bottom }: Box): DrawnBlock[] {
      const found: DrawnBlock[] = []
      for (const block of drawn.values()) {
        const { x, y, record } = block
        if (x > right || y > bottom) continue
        if (x + Math.max(LARGEST, record.width ?? 0) < left || y + Math.max(LARGEST, record.height ?? 0) < top) continue
        if (x + block.shape.width > left && y + block.shape.height > top) found.push(block)
      }
      return found
    },

    /** The wires in a box, and perhaps some that pass it closely. */
    linesIn({ left, top, right, bottom }: Box): DrawnLine[] {
      const found: DrawnLine[] = []
      for (const line of lines.values()) {
        const { from, to } = line
        if ((from.x > right && to.x > right) || (from.y > bottom && to.y > bottom)) continue
        if (Math.max(from.x, to.x) + LARGEST < left || Math.max(from.y, to.y) + LARGEST < top) continue
        found.push(line)
      }
      return found
    },

    /** The block that lies on top at a canvas point. */
    blockAt({ x, y }: Point): DrawnBlock | null {
      let found: DrawnBlock | null = null
      for (const block of drawn.values()) {
        if (x < block.x || y < block.y) continue
        const { width, height } = block.shape
        if (x > block.x + width || y > block.y + height) continue
        if (!found || liesOver(block, found)) found = block
      }
      return found
    },

    dispose(): void {
      for (const stop of stops) stop()
    },
  }
}

export type Scene = ReturnType<typeof createScene>

type Stacked = Pick<DrawnBlock, 'shape' | 'order'>

/**
 * The order of overlapping blocks from below upwards: the smaller lies on top, since the other might hide it. Of
 * equally large ones the later does.
 */
export const fromBelow = (one: Stacked, other: Stacked): number =>
  sizeOf(other.shape) - sizeOf(one.shape) || one.order - other.order

/** The box that a block takes on the canvas. */
export const boxOf = ({ x, y, shape }: DrawnBlock): Box => ({
  left: x,
  top: y,
  right: x + shape.width,
  bottom: y + shape.height,
})

/** The smallest box around all boxes; null if there are none. */
export function unionRect(boxes: readonly Box[]): Box | null {
  if (!boxes.length) return null
  const edge = (pick: (...edges: number[]) => number, side: keyof Box) =>
    boxes.reduce((edge, box) => pick(edge, box[side]), boxes[0]![side])
  return {
    left: edge(Math.min, 'left'),
    top: edge(Math.min, 'top'),
    right: edge(Math.max, 'right'),
    bottom: edge(Math.max, 'bottom'),
  }
}

export function lineEnds(line: DrawnLine): [from: Point, to: Point] {
  const { from, to, from_id, to_id } = line
  const ends = (line.ends ??= { from: pinPlace(from.shape, 'out', from_id), to: pinPlace(to.shape, 'in', to_id) })
  return [
    { x: from.x + ends.from.x, y: from.y + ends.from.y },
    { x: to.x + ends.to.x, y: to.y + ends.to.y },
  ]
}
