import { expect, test } from 'vitest'
import type { DrawnBlock } from '../../canvas/scene'
import { fitMap } from './map-picture'
import { readSize, resized } from '../../canvas/map-size'
import { clipped, eased } from './view-box'

const START = { w: 240, h: 180 }

test.each([
  [null, START],
  ['{"w":340,"h":230}', { w: 340, h: 230 }],
  ['{"w":0,"h":230}', START],
  ['nonsense', START],
])('stored as %s', (stored, size) => expect(readSize(stored)).toEqual(size))

test('the map grows up and to the left, within limits', () => {
  expect(resized(START, -100, -50)).toEqual({ w: 340, h: 230 })
  expect(resized(START, 200, 200)).toEqual({ w: 160, h: 120 })
})

test('all blocks stand in the middle of the map', () => {
  const block = { x: 200, y: 100, shape: { width: 260, height: 80 } } as DrawnBlock
  const map = fitMap([block], { w: 260, h: 140 })!
  expect(map.scale).toBe(0.8125)
  expect(map.x + 330 * map.scale).toBeCloseTo(130)
  expect(map.y + 140 * map.scale).toBeCloseTo(70)
  expect(fitMap([], START)).toBeNull()
})

test('the box of the view stays on the map, and is never lost from sight', () => {
  expect(clipped({ x: -50, y: 20, w: 500, h: 1 }, START)).toEqual({ x: 0, y: 20, w: 240, h: 6 })
})

test('the box comes to rest', () => {
  const to = { x: 100, y: 0, w: 50, h: 50 }
  let box = { x: 0, y: 0, w: 50, h: 50 }
  let frames = 0
  while (box.x !== to.x && frames++ < 60) box = eased(box, to)
  expect([box, frames < 30]).toEqual([to, true])
})
