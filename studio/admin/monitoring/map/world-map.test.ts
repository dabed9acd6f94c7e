import { expect, test } from 'vitest'
import { dragged, zoomed, type Box, type Screen } from './map-view'
import { heatOf } from './traffic-counts'

const BASE = { x: 0, y: 0, width: 900, height: 400 }
/** A window that is wider than the drawing, with room on both sides. */
const WIDE = { left: 100, top: 50, width: 1800, height: 400 }
const at = (clientX: number, clientY: number) => ({ clientX, clientY })

/** The point of the drawing that the operator sees at a place in the window. */
function pointAt(view: Box, screen: Screen, { clientX, clientY }: ReturnType<typeof at>): number[] {
  const scale = Math.min(screen.width / view.width, screen.height / view.height)
  const middle = [screen.left + screen.width / 2, screen.top + screen.height / 2]
  const point = [
    view.x + view.width / 2 + (clientX - middle[0]!) / scale,
    view.y + view.height / 2 + (clientY - middle[1]!) / scale,
  ]
  return point.map((value) => Number(value.toFixed(6)))
}

test.each([
  ['a map as wide as its room', { left: 100, top: 50, width: 900, height: 400 }, at(700, 200)],
  ['a map with room on both sides', WIDE, at(1160, 200)],
])('the wheel keeps what is under the pointer: %s', (_, screen, pointer) => {
  let view = BASE
  for (const isNearer of [...Array(30).fill(true), false, false]) {
    const next = zoomed(BASE, view, screen, pointer, isNearer)
    expect(pointAt(next, screen, pointer)).toEqual(pointAt(view, screen, pointer))
    view = next
  }
  // The nearest view is enlarged twenty times.
  expect(BASE.width / view.width).toBeCloseTo(20 / 1.2 ** 2)
})

test('the map can neither be zoomed nor dragged away', () => {
  expect(zoomed(BASE, BASE, WIDE, at(150, 60), false)).toEqual(BASE)
  expect(dragged(BASE, BASE, WIDE, at(900, 200), at(300, 400))).toEqual(BASE)
  const view = { x: 300, y: 100, width: 450, height: 200 }
  expect(dragged(BASE, view, WIDE, at(900, 200), at(980, 180))).toEqual({ ...view, x: 260, y: 110 })
  expect(dragged(BASE, view, WIDE, at(900, 200), at(-900, 900))).toEqual({ ...view, x: 450, y: 0 })
})

test.each([
  [0, -1],
  [1, 0],
  [24, 0],
  [25, 1],
  [50, 2],
  [75, 3],
  [100, 3],
])('%i of 100 requests have shade %i', (count, shade) => expect(heatOf(count, 100)).toBe(shade))
