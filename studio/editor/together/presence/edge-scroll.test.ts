import { expect, test } from 'vitest'
import { edgeOf } from './edge-scroll'

test.each([
  ['inside', 500, 300, null],
  ['over the top', 100, 0, { x: 0, y: -1 }],
  ['beside the menu, over the bottom', 260, 900, { x: -1, y: 0 }],
  ['on the right', 1599, 300, { x: 1, y: 0 }],
  ['over the bottom', 500, 905, { x: 0, y: 1 }],
])('a pointer %s', (_, x, y, way) => {
  expect(edgeOf({ x, y }, { width: 1600, height: 900 })).toEqual(way)
})
