/*
 * Asks nearRows for the part from 500 to 520 of a hundred rows, each 10 high, with rows 3 and 60
 * held.
 */
import { createRowHeights } from '#components/table/parts/row-window'
import { expect, test } from 'vitest'
import { nearRows } from './near-rows'

test('draws what is near the screen and what is held, and keeps the place of all others', () => {
  const heights = createRowHeights()
  const keys = Array.from({ length: 100 }, (_, index) => `${index}`)
  for (const key of keys) heights.measure(key, 10)
  const { rows, below } = nearRows(heights, keys, { from: 500, to: 520 }, new Set(['3', '60']))
  // Rows 4 to 49 give 460, 52 to 59 give 80.
  expect([rows, below]).toEqual([
    [
      { index: 3, above: 30 },
      { index: 50, above: 460 },
      { index: 51, above: 0 },
      { index: 60, above: 80 },
    ],
    390,
  ])
})
