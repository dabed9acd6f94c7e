import { isFrame, isWarning } from './paint-blocks'
import type { DrawnBlock } from './scene'

/** In canvas pixels: most blocks lie in one or two such squares. */
const SQUARE = 512

function touches(one: DrawnBlock, other: DrawnBlock): boolean {
  const isBeside = one.x >= other.x + other.shape.width || other.x >= one.x + one.shape.width
  return !isBeside && one.y < other.y + other.shape.height && other.y < one.y + one.shape.height
}

/** The blocks that lie over one before them. Frames lie under all, and they and warnings may be of any size. */
export function findOverlapping(blocks: readonly DrawnBlock[]): ReadonlySet<DrawnBlock> {
  const squares = new Map<number, DrawnBlock[]>()
  const found = new Set<DrawnBlock>()
  for (const block of blocks) {
    if (isFrame(block) || isWarning(block)) continue
    const { x, y, shape } = block
    for (let column = Math.floor(x / SQUARE); column * SQUARE < x + shape.width; column++)
      for (let row = Math.floor(y / SQUARE); row * SQUARE < y + shape.height; row++) {
        const key = column * 4096 + row
        const square = squares.get(key)
        if (!square) squares.set(key, [block])
        else {
          if (!found.has(block) && square.some((other) => touches(block, other))) found.add(block)
          square.push(block)
        }
      }
  }
  return found
}
