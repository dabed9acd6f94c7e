import { isFrame, isWarning } from './paint-blocks'
import { fromBelow, type DrawnBlock } from './scene'

/** Side of the squares by which blocks are looked up, in canvas pixels: most blocks lie in one or two. */
const SQUARE = 512

/** A block with its edges, worked out once because they are compared many times. */
interface Place extends Pick<DrawnBlock, 'x' | 'y' | 'shape' | 'order'> {
  readonly block: DrawnBlock
  readonly right: number
  readonly bottom: number
  isOver: boolean
}

const touches = (one: Place, other: Place): boolean =>
  one.x < other.right && other.x < one.right && one.y < other.bottom && other.y < one.bottom

/**
 * The blocks that lie over another one, from below upwards. Frames and warnings don't count: frames lie under all
 * blocks, and both may be of any size.
 */
export function findOverlapping(blocks: readonly DrawnBlock[]): ReadonlySet<DrawnBlock> {
  const squares = new Map<number, Place[]>()
  const found: Place[] = []
  function compare(one: Place, other: Place): void {
    if ((one.isOver && other.isOver) || !touches(one, other)) return
    const upper = fromBelow(one, other) > 0 ? one : other
    if (!upper.isOver) found.push(upper)
    upper.isOver = true
  }
  for (const block of blocks) {
    if (isFrame(block) || isWarning(block)) continue
    const { x, y, shape, order } = block
    const place = { block, x, y, shape, order, right: x + shape.width, bottom: y + shape.height, isOver: false }
    for (let column = Math.floor(x / SQUARE); column * SQUARE < place.right; column++)
      for (let row = Math.floor(y / SQUARE); row * SQUARE < place.bottom; row++) {
        const key = column * 4096 + row
        const square = squares.get(key)
        if (!square) squares.set(key, [place])
        else {
          for (const other of square) compare(place, other)
          square.push(place)
        }
      }
  }
  return new Set(found.sort(fromBelow).map(({ block }) => block))
}
