import { expect, test } from 'vitest'
import { freePlace, sizeOnScreen } from './free-place'

const screens = [
  { x: 0, y: 30, width: 1366, height: 738 },
  { x: 1366, y: 0, width: 1920, height: 1080 },
]
const at = (x: number, y: number, width = 1600, height = 1000) => ({ x, y, width, height })

test.each([
  ['the first fills no more than the screen', undefined, at(0, 30, 1366, 738)],
  ['the next lies a step beside it, and still on the screen', at(0, 30), at(32, 62, 1334, 706)],
  ['where the least size has no room, the corner is free again', at(32, 62), at(0, 30, 1366, 738)],
  ['a larger screen has room for all of it', at(1400, 20), at(1432, 52)],
  ['a window that no screen shows says nothing', at(-900, 20), at(0, 30, 1366, 738)],
])('%s', (_, last, expected) => {
  expect(freePlace({ width: 1600, height: 1000 }, { width: 1100, height: 700 }, screens, last)).toEqual(expected)
})

test('a window need not be larger than the screen it stands on', () => {
  const leastAt = (x: number) => sizeOnScreen(at(x, 30, 900, 600), { width: 1400, height: 700 }, screens)
  expect([leastAt(0), leastAt(1366)]).toEqual([
    { width: 1366, height: 700 },
    { width: 1400, height: 700 },
  ])
})
