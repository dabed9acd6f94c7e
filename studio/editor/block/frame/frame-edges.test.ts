import { expect, it } from 'vitest'
import { resizeBox, type FrameBox, type FrameEdge } from './frame-edges'

const start: FrameBox = { left: 100, top: 200, width: 300, height: 400 }

it.each<[FrameEdge, number, number, Partial<FrameBox>]>([
  ['h', 10, 99, { width: 310 }],
  ['v', 99, -10, { height: 390 }],
  ['e', 10, 20, { width: 310, height: 420 }],
  ['th', 10, 99, { left: 110, width: 290 }],
  ['tv', 99, -10, { top: 190, height: 410 }],
  ['te', 10, 10, { left: 110, top: 210, width: 290, height: 390 }],
  // The opposite corner stays, however far this one is pulled.
  ['te', 900, 900, { left: 350, top: 550, width: 50, height: 50 }],
])('pulling %s by %i, %i', (edge, dx, dy, changed) => {
  expect(resizeBox(start, edge, dx, dy)).toEqual({ ...start, ...changed })
})
