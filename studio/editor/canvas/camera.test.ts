import { expect, test } from 'vitest'
import { createCamera, readViewPosition } from './camera'

test('what is under the pointer stays there, however often the zoom changes', () => {
  const camera = createCamera()
  const anchor = { x: 700, y: 300 }
  const before = camera.toCanvas(anchor)
  for (const scale of [0.5, 0.2, 0.31, 1]) {
    camera.zoomTo(scale, anchor)
    const after = camera.toCanvas(anchor)
    // The camera rounds its numbers, so the point may be off by a few pixels.
    expect(Math.abs(after.x - before.x)).toBeLessThan(3 / scale)
    expect(Math.abs(after.y - before.y)).toBeLessThan(3 / scale)
  }
})

test('the zoom ends at 5% and at 100%', () => {
  const camera = createCamera()
  camera.zoomBy(0.05, { x: 0, y: 0 })
  expect(camera.view.zoom).toBe(1)
  camera.zoomBy(-3, { x: 0, y: 0 })
  expect(camera.view.zoom).toBe(0.05)
})

test('ten steps out from 100% lead to 50%, where blocks still have their elements', () => {
  const camera = createCamera()
  for (let step = 0; step < 10; step++) camera.zoomBy(-0.05, { x: 0, y: 0 })
  expect(camera.view.zoom).toBe(0.5)
})

test('a stored position brings the same view back', () => {
  const [one, other] = [createCamera(), createCamera()]
  one.panViewX(120, -40)
  one.zoomTo(0.4, { x: 300, y: 200 })
  other.applyPosition(readViewPosition(JSON.parse(JSON.stringify(one.getPosition()))))
  expect(other.view).toEqual(one.view)
})

test('only finite numbers are taken from a link or another window', () => {
  const sent = {
    zoomScale: '9',
    blueprintOffsetX: '49000',
    blueprintOffsetY: 'Infinity',
    lastZoomX: '',
    xBlueprint: NaN,
    evil: 1,
  }
  expect(readViewPosition(sent)).toEqual({ zoomScale: 1, blueprintOffsetX: 49000 })
})
