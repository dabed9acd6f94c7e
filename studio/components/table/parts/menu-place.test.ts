import { expect, test } from 'vitest'
import { placeMenu } from './menu-place'

const view = { width: 1000, height: 800 }

test.each([
  ['where the pointer is', 10, 20, 200, { left: 10, top: 20 }],
  ['upwards near the lower edge', 10, 700, 200, { left: 10, top: 500 }],
  ['inside the right edge', 950, 20, 200, { left: 796, top: 20 }],
  ['at the top when it is higher than the window', 10, 300, 900, { left: 10, top: 4 }],
])('a menu opens %s', (_, x, y, height, place) => expect(placeMenu(x, y, { width: 200, height }, view)).toEqual(place))
