// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { createCamera } from '../canvas/camera'
import { distanceInto, glide, panBack, panPopupIntoView } from './pan-into-view'

it('moves the view by the whole distance in a bounded number of steps, at any zoom', () => {
  const frames: (() => void)[] = []
  vi.stubGlobal('requestAnimationFrame', (next: () => void) => frames.push(next))
  const panViewX = vi.fn()
  glide({ view: { x: 0, y: 0, zoom: 0.5 }, panViewX, onMove: () => () => {} }, { x: 1e9, y: -30 })
  for (let next = frames.shift(); next; next = frames.shift()) next()
  const sum = (axis: 0 | 1) => panViewX.mock.calls.reduce((total, moved) => total + moved[axis], 0)
  expect([sum(0), sum(1)]).toEqual([2e9, -60])
  expect(panViewX.mock.calls.length).toBeLessThan(20)
  vi.unstubAllGlobals()
})

it('a view that jumps elsewhere on its way stays there', () => {
  const frames: (() => void)[] = []
  vi.stubGlobal('requestAnimationFrame', (next: () => void) => frames.push(next))
  const camera = createCamera()
  glide(camera, { x: 0, y: 400 })
  camera.show({ x: 0, y: 0 }, { x: 500, y: 300 })
  glide(camera, { x: 100, y: 0 })
  for (let next = frames.shift(); next; next = frames.shift()) next()
  expect(camera.view).toEqual({ x: 400, y: 300, zoom: 1 })
  vi.unstubAllGlobals()
})

const room = { left: 0, top: 0, right: 100, bottom: 100 }
it.each([
  ['inside', { left: 10, top: 10, right: 90, bottom: 90 }, { x: 0, y: 0 }],
  ['past the right and the top', { left: 50, top: -20, right: 130, bottom: 30 }, { x: 30, y: -20 }],
  ['too tall', { left: 0, top: 30, right: 20, bottom: 300 }, { x: 0, y: 30 }],
])('finds the way into view of a box %s', (_, box, way) => expect(distanceInto(room, box)).toEqual(way))

it.each([
  ['moves back when the popups close', 0, 0],
  ['stays where the operator has moved it since', 50, -350],
])('a canvas that made room %s, also when it was on its way as they opened', (_, moved, expected) => {
  const frames: (() => void)[] = []
  const arrive = () => {
    for (let next = frames.shift(); next; next = frames.shift()) next()
  }
  vi.stubGlobal('requestAnimationFrame', (next: () => void) => frames.push(next))
  const camera = createCamera()
  camera.show({ x: 0, y: 0 }, { x: 200, y: 0 })
  const canvas = { getBoundingClientRect: () => new DOMRect(0, 0, 1000, 800) }
  let drawn = camera.view
  const layers = { getBoundingClientRect: () => new DOMRect(drawn.x, drawn.y) }
  const popup = {
    closest: (selector: string) => (selector === '.canvas' ? canvas : layers),
    getBoundingClientRect: () => new DOMRect(drawn.x + 970, 100, 300, 200),
  }
  glide(camera, { x: 200, y: 0 })
  panPopupIntoView(popup as never, camera)
  frames.shift()!()
  drawn = camera.view
  panPopupIntoView(popup as never, camera)
  arrive()
  expect(camera.view.x).toBe(-300)
  camera.panViewX(moved)
  panBack(camera)
  arrive()
  expect(camera.view.x + 0).toBe(expected)
  vi.unstubAllGlobals()
})
