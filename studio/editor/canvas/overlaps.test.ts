import { expect, test } from 'vitest'
import { findOverlapping } from './overlaps'
import type { DrawnBlock } from './scene'

let order = 0
const block = (x: number, y: number, type = 'x', size = 200): DrawnBlock =>
  ({ x, y, order: order++, record: { type }, shape: { width: size, height: size } }) as unknown as DrawnBlock

test('finds what lies over an earlier block, near and across squares, and no frame', () => {
  const [first, beside, over, across] = [block(0, 0), block(200, 0), block(150, 150), block(-100, -190)]
  const [far, frame] = [block(5000, 5000), block(0, 0, 'group', 9000)]
  expect([...findOverlapping([first, frame, beside, over, far, across])]).toEqual([over, across])
})

test('a smaller block lies over a larger one, whichever came first; what lies highest comes last', () => {
  const [small, middle, large] = [block(20, 20, 'x', 100), block(10, 10, 'x', 200), block(0, 0, 'x', 300)]
  expect([...findOverlapping([small, middle, large])]).toEqual([middle, small])
})
