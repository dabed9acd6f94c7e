import { expect, test } from 'vitest'
import { barsPath } from './sparkline'

test.each([
  [[0, 0, 0], 'M0 17h31v1h-31zM32 17h31v1h-31zM64 17h31v1h-31z'],
  [[4, 2], 'M0 1h47v17h-47zM48 9h47v9h-47z'],
  [[], ''],
])('the bars of %j', (values, path) => expect(barsPath(values, 96, 18)).toBe(path))

test('96 hours in 96 pixels leave no gaps', () => {
  expect(barsPath(Array(96).fill(1), 96, 18).match(/h1v/g)).toHaveLength(96)
})
