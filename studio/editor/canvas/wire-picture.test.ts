import { afterEach, expect, test, vi } from 'vitest'
import type { Brush } from './paint'
import type { DrawnLine } from './scene'
import { createWirePicture } from './wire-picture'

afterEach(() => vi.unstubAllGlobals())

const end = { x: 0, y: 0 }
const wire = () => ({ type: 'value', from: end, to: end, ends: { from: end, to: end } }) as unknown as DrawnLine

/** Counts the wires that a brush draws, and the pictures. */
function createBrush() {
  const drawn = { wires: 0, pictures: 0 }
  const done: Record<string, unknown> = { moveTo: () => drawn.wires++, drawImage: () => drawn.pictures++ }
  return { drawn, brush: new Proxy(done, { get: (own, name: string) => own[name] ?? (() => {}) }) as unknown as Brush }
}

function setUp(count: number) {
  const lines = Array.from({ length: count }, wire)
  const scene = { edition: 0, linesIn: () => lines, heldLines: () => new Set(lines.slice(0, 2)) }
  const taken: number[] = []
  class Canvas {
    own = createBrush()
    getContext = () => this.own.brush
    transferToImageBitmap = () => taken.push(this.own.drawn.wires)
  }
  vi.stubGlobal('OffscreenCanvas', Canvas)
  const picture = createWirePicture(scene, () => ({}))
  const paint = (isMoving: boolean, zoom = 0.5, right = 100) => {
    const { drawn, brush } = createBrush()
    picture.paint(brush, { left: 0, top: 0, right, bottom: 100 }, { x: 0, y: 0, zoom }, isMoving, false, 1)
    return drawn
  }
  return { scene, taken, paint }
}

test('while many wires move, those in the hand are drawn and the others are a picture; still ones are all drawn', () => {
  const { scene, taken, paint } = setUp(2000)
  expect(paint(false)).toEqual({ wires: 2000, pictures: 0 })
  for (const _ of [1, 2]) expect(paint(true)).toEqual({ wires: 2, pictures: 1 })
  expect(taken).toEqual([1998])
  scene.edition++
  paint(true)
  expect(taken).toHaveLength(2)
  expect(paint(false)).toEqual({ wires: 2000, pictures: 0 })
})

test('the picture is taken anew where it would get too coarse, or something else comes into view', () => {
  const { taken, paint } = setUp(2000)
  paint(false)
  for (const zoom of [0.5, 0.6, 0.7]) paint(true, zoom)
  expect(taken).toHaveLength(1)
  paint(true, 0.8)
  expect(taken).toHaveLength(2)
  paint(true, 0.8, 200)
  expect(taken).toHaveLength(3)
})

test('few wires are always drawn', () => {
  expect(setUp(100).paint(true)).toEqual({ wires: 100, pictures: 0 })
})
