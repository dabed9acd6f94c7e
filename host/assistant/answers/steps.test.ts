/*
 * Checks that long work over rows lets other work run in between and still gives its values in
 * order.
 */
import { expect, test } from 'vitest'
import { inTurns, mapped } from './steps'

test('others have their turn while many rows are gone through', async () => {
  const rows = Array.from({ length: 220 }, (_, i) => i)
  let isDone = false
  let turns = 0
  const others = (): void => {
    turns++
    if (!isDone) setImmediate(others)
  }
  setImmediate(others)
  const slowly = (row: number, i: number): number => {
    // Blocks the thread: 50 rows take about 15 ms, well over the 4 that `inTurns` allows.
    for (const start = performance.now(); performance.now() - start < 0.3;);
    return row + i
  }
  expect(await inTurns(mapped(rows, slowly))).toEqual(rows.map((row) => 2 * row))
  isDone = true
  expect(turns).toBeGreaterThan(2)
})
