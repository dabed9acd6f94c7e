import { expect, test } from 'vitest'
import { isArmed, slotBounds } from './place'

const host = { x: 100, y: 50, width: 800, height: 600 }
test.each<[string, Partial<Record<'x' | 'bottom' | 'width' | 'zoom' | 'height', number>>, number[] | null]>([
  ['on its slot, growing upwards', {}, [110, 350, 300, 200]],
  ['half a point counts as one', { x: 10.5 }, [111, 350, 300, 200]],
  ['at the zoom of its page', { zoom: 1.5 }, [115, 350, 450, 300]],
  ['pulled in from the right edge', { x: 700 }, [600, 350, 300, 200]],
  ['pulled up from below the page', { bottom: 900 }, [110, 450, 300, 200]],
  ['cut at the top of the page', { bottom: 120 }, [110, 50, 300, 120]],
  ['nowhere above the page', { bottom: 0 }, null],
  ['nowhere on a narrow slot', { width: 279 }, null],
  ['nowhere on a page that is narrow at its zoom', { zoom: 3 }, null],
  ['nowhere without a number', { x: NaN }, null],
  ['nowhere without a height', { height: 0 }, null],
])('a card stands %s', (_, { zoom = 1, height = 200, ...slot }, expected) => {
  const bounds = slotBounds({ slot: { x: 10, bottom: 500, width: 300, ...slot }, zoom, host, height })
  expect(bounds && Object.values(bounds)).toEqual(expected)
})

test.each([
  [{ movedAt: 0 }, 9999, false],
  [{ shownAt: 100, movedAt: 0 }, 599, false],
  [{ shownAt: 100, movedAt: 0 }, 600, true],
  [{ shownAt: 100, movedAt: 300 }, 799, false],
])('a yes on a card with %j at %i counts: %s', (card, now, expected) => {
  expect(isArmed(card, now)).toBe(expected)
})
