import { setImmediate as nextTurn } from 'node:timers/promises'

// A large answer has 100,000 rows. To go through them at one go would hold up every window.

/** Work that can rest at each `yield`. */
export type Steps<Result> = Generator<void, Result, void>

const ROWS_AT_ONCE = 50
const MS_AT_ONCE = 4

/** Like `forEach`. */
export function* each<Row>(rows: readonly Row[], look: (row: Row, i: number) => void): Steps<void> {
  for (let i = 0; i < rows.length;) {
    for (const end = Math.min(i + ROWS_AT_ONCE, rows.length); i < end; i++) look(rows[i]!, i)
    yield
  }
}

/** Like `map`. */
export function* mapped<Row, Value>(rows: readonly Row[], valueOf: (row: Row, i: number) => Value): Steps<Value[]> {
  const values: Value[] = []
  yield* each(rows, (row, i) => void values.push(valueOf(row, i)))
  return values
}

/** Does the work, and lets others have their turn in between. */
export async function inTurns<Result>(steps: Steps<Result>): Promise<Result> {
  for (let start = performance.now(); ;) {
    const { done, value } = steps.next()
    if (done) return value
    if (performance.now() - start < MS_AT_ONCE) continue
    await nextTurn()
    start = performance.now()
  }
}
