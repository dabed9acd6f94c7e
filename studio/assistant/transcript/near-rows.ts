import type { createRowHeights } from '#components/table/parts/row-window'

export interface NearRow {
  index: number
  /** The height of the rows that are left out right above it. */
  above: number
}

/**
 * The rows that are drawn: those between two heights, and those that the operator holds on to, wherever they are.
 * `below` is the height of all that follow them.
 */
export function nearRows(
  heights: ReturnType<typeof createRowHeights>,
  keys: readonly string[],
  { from, to }: { from: number; to: number },
  held: ReadonlySet<string>,
): { rows: NearRow[]; below: number } {
  const { first, end } = heights.window(keys, from, to)
  const between = (start: number, stop: number) =>
    stop > start ? heights.topOf(keys, stop) - heights.topOf(keys, start) : 0
  const rows: NearRow[] = []
  let next = 0
  keys.forEach((key, index) => {
    if ((index < first || index >= end) && !held.has(key)) return
    rows.push({ index, above: between(next, index) })
    next = index + 1
  })
  return { rows, below: between(next, keys.length) }
}
