import { expect, test } from 'vitest'
import { createRowHeights } from './row-window'

test('only rows near the screen are drawn, and the others keep their place', () => {
  const keys = Array.from({ length: 1000 }, (_, at) => `k${at}`)
  const heights = createRowHeights()
  for (let at = 0; at < 10; at++) heights.measure(`k${at}`, at < 5 ? 40 : 60)
  // Measured: 5 * 40 + 5 * 60; all others count as 50.
  expect(heights.window(keys, 210, 1000)).toEqual({ first: 5, end: 20, above: 200, below: 980 * 50 })
  expect(heights.window(keys, -300, 10)).toEqual({ first: 0, end: 1, above: 0, below: 460 + 990 * 50 })
  expect(heights.topOf(keys, 12)).toBe(600)
  expect(heights.window(keys, 1e6, 1e6 + 800)).toEqual({ first: 1000, end: 1000, above: 50_000, below: 0 })
  expect(heights.window([], 0, 800)).toEqual({ first: 0, end: 0, above: 0, below: 0 })
})
