import { expect, test } from 'vitest'
import { canvasTargetPayload, centerDelta, clampZoom, resolvePanPoint, scaleDelta } from './canvas-control'

test.each([
  [3, 1],
  [0, 0.05],
  [0.5, 0.5],
  ['1', null],
  [Infinity, null],
])('zoom %j becomes %j', (value, zoom) => {
  expect(clampZoom(value)).toBe(zoom)
})

test('a target moves to the centre of the viewport, in canvas pixels', () => {
  const target = { left: 100, top: 100, width: 200, height: 100 }
  const viewport = { left: 0, top: 0, width: 1000, height: 800 }
  expect(centerDelta({ target, viewport })).toEqual({ dx: 300, dy: 250 })
  expect(centerDelta({ target: null, viewport })).toBeNull()
  expect(scaleDelta({ dx: 300, dy: 250, scale: 0.5 })).toEqual({ dx: 600, dy: 500 })
  expect(scaleDelta({ dx: 300, dy: 250, scale: 0 })).toBeNull()
})

test.each([
  [
    { x: 10, y: 20 },
    { x: 100, y: 100 },
    { x: 110, y: 120 },
  ],
  [
    { x: 10, y: 20, absolute: true },
    { x: 100, y: 100 },
    { x: 10, y: 20 },
  ],
  [{ x: '10', y: 20 }, null, { x: 10, y: 20 }],
  [{ x: 10 }, { x: 100, y: 100 }, null],
  [null, { x: 100, y: 100 }, null],
])('a pan by %j from %j ends at %j', (point, offset, end) => {
  expect(resolvePanPoint(point, offset)).toEqual(end)
})

test.each([
  [undefined, {}],
  ['g', { guid: 'g' }],
  [['g', 'h'], { guids: ['g', 'h'] }],
  [{ flow: 'f' }, { flow: 'f' }],
])('the target %j is sent as %j', (target, payload) => {
  expect(canvasTargetPayload(target)).toEqual(payload)
})
