import { expect, test } from 'vitest'
import { createCamera } from './camera'
import { createRememberedView } from './remembered-view'
import type { Box, DrawnBlock } from './scene'

const size = { width: 1600, height: 940 }
const map = { width: 264, height: 204 }

function open(bounds: Box | null, query = '', stored: Record<string, string> = {}, blocks: DrawnBlock[] = []) {
  const camera = createCamera()
  const storage = {
    getItem: (key: string) => stored[key] ?? null,
    setItem: (key: string, text: string) => void (stored[key] = text),
  }
  const view = createRememberedView({
    camera,
    storage,
    scene: {
      bounds: () => bounds,
      frames: new Set(blocks.filter(({ record }) => record.type === 'group')),
      blocksIn: ({ left, top, right, bottom }) =>
        blocks.filter(({ x, y, shape }) => x < right && y < bottom && x + shape.width > left && y + shape.height > top),
      blocks: new Map(blocks.map((block) => [block.guid, block])),
    },
    size: () => size,
    mapSize: () => map,
    query: () => new URLSearchParams(query),
  })
  view.restore('flow')
  return { camera, view, stored }
}

test.each([
  ['a small flow', { left: 1000, top: 2000, right: 1400, bottom: 2200 }, 1],
  ['a wide one', { left: 0, top: 0, right: 7600, bottom: 300 }, 0.2],
])('%s without a stored view is shown whole, in the middle of the free area', (_, box, zoom) => {
  const { camera } = open(box)
  const { view } = camera
  const middle = { x: ((box.left + box.right) / 2) * zoom + view.x, y: ((box.top + box.bottom) / 2) * zoom + view.y }
  expect(view.zoom).toBe(zoom)
  expect(Math.abs(middle.x - 800)).toBeLessThan(1)
  expect(Math.abs(middle.y - 450)).toBeLessThan(1)
})

test('an empty blueprint opens where its first block will stand, whoever makes it', () => {
  const { view } = open(null).camera
  const [left, top] = [49_984 + view.x, 49_920 + view.y]
  expect([left > 100, top > 100, left + 260 < size.width - 100, top + 320 < size.height - 100]).not.toContain(false)
})

test.each([
  ['beside the map', { left: 0, top: 0, right: 2200, bottom: 1600 }],
  ['above it', { left: 0, top: 0, right: 3000, bottom: 1600 }],
])('the last block of a large flow stands %s', (_, box) => {
  const last = { guid: 'last', x: box.right - 200, y: box.bottom - 150, shape: { width: 200, height: 150 } }
  const record = { type: 'x', in_pins: [], out_pins: [] }
  const { view } = open(box, '', {}, [{ ...last, record } as never]).camera
  const isLeft = view.x + box.right * view.zoom <= size.width - map.width
  const isAbove = view.y + box.bottom * view.zoom <= size.height - map.height
  expect(isLeft || isAbove).toBe(true)
  expect(view.zoom).toBeGreaterThan(0.43)
})

test("the first view leaves the bar of an agent's draft its place", () => {
  const record = { type: 'x', in_pins: [], out_pins: [], modified_user: 'mo - AI' }
  const drafted = { guid: 'drafted', x: 0, y: 2000, shape: { width: 200, height: 150 }, record }
  const { view } = open({ left: 0, top: 0, right: 200, bottom: 2150 }, '', {}, [drafted as never]).camera
  expect(size.height - (view.y + 2150 * view.zoom)).toBeGreaterThan(108)
})

test.each([
  ['large enough for its pins', 1500, 300, 0.5],
  ['smaller, to be seen whole beside the map', 3000, 2000, 0.4],
  ['at its start, where it is too long', 30_000, 300, 0.5],
])('a blueprint too large to be read at once shows its first flow: %s', (_, width, height, zoom) => {
  const flow = [{ type: 'flow', action_guid: 'next' }]
  const block = (guid: string, x: number, y: number, in_pins: object[], out_pins: object[]) =>
    ({ guid, x, y, record: { in_pins, out_pins }, shape: { width: 200, height: 150 }, lines: new Set() }) as never
  const wired = (from: DrawnBlock, to: DrawnBlock) => [from, to].map(({ lines }) => lines.add({ from, to } as never))
  const [start, next, elsewhere]: DrawnBlock[] = [
    block('start', 300, 400, [], flow),
    block('next', 100 + width, 250 + height, flow, flow),
    block('elsewhere', 60_000, 60_000, flow, []),
  ]
  wired(start!, next!)
  wired(next!, elsewhere!)
  const frame = { ...elsewhere!, x: 0, y: 0, record: { type: 'group', in_pins: [], out_pins: [] } }
  const blocks = [
    { ...frame, guid: 'frame', shape: { width: 40_000, height: 9000 } } as never,
    block('note', 0, 0, [], []),
    block('later start', 200, 9000, [], flow),
    elsewhere!,
    next!,
    start!,
  ]
  const { view } = open({ left: 0, top: 0, right: 90_000, bottom: 90_000 }, '', {}, blocks).camera
  expect(view.zoom).toBeCloseTo(zoom, 1)
  const place = { x: 300 * view.zoom + view.x, y: 400 * view.zoom + view.y }
  expect([place.x > 40, place.x < 200, place.y > 80, place.y < 300]).toEqual([true, true, true, true])
  const end = { x: (300 + width) * view.zoom + view.x, y: (400 + height) * view.zoom + view.y }
  if (width < 4000) expect(end.x <= size.width - map.width || end.y <= size.height - map.height).toBe(true)
})

test.each([
  ['whole, as long as these can be read', 20_000, 0.076],
  ['at its start beyond that', 40_000, 0.5],
])('a large blueprint whose frames tell what it does is shown %s', (_, width, zoom) => {
  const shape = { width: 200, height: 150 }
  const frame = (guid: string, x: number) =>
    ({ guid, x, y: 0, shape, record: { type: 'group', in_pins: [], out_pins: [] }, lines: new Set() }) as never
  const blocks = [frame('cart', 0), frame('payment', width - 200)]
  const { view } = open({ left: 0, top: 0, right: width, bottom: 3000 }, '', {}, blocks).camera
  expect(view.zoom).toBeCloseTo(zoom, 3)
})

test('a note above the first flow is shown whole, since it says what the blueprint does', () => {
  const block = (guid: string, x: number, y: number, type = 'x', out_pins: object[] = []) => {
    const record = { type, in_pins: [], out_pins }
    return { guid, x, y, record, shape: { width: 200, height: 150 }, lines: new Set() } as never
  }
  const start: DrawnBlock = block('start', 0, 0, 'x', [{ type: 'flow', action_guid: 'far' }])
  const far: DrawnBlock = block('far', 60_000, 0)
  start.lines.add({ from: start, to: far } as never)
  const blocks = [start, far, block('note', 0, -480, 'comment_block')]
  const { view } = open({ left: 0, top: -480, right: 90_000, bottom: 90_000 }, '', {}, blocks).camera
  expect(-480 * view.zoom + view.y).toBeGreaterThanOrEqual(40)
})

test('the first view gives way a little where the map would cover the next blocks', () => {
  const shape = { width: 200, height: 150 }
  const block = (guid: string, x: number, y: number, out_pins: object[] = []) =>
    ({ guid, x, y, shape, record: { in_pins: [], out_pins }, lines: new Set() }) as never
  const start: DrawnBlock = block('start', 0, 0, [{ type: 'flow', action_guid: 'far' }])
  const far: DrawnBlock = block('far', 60_000, 0)
  start.lines.add({ from: start, to: far } as never)
  // With the start in the corner of the window, this block would lie half under the map.
  const next: DrawnBlock = block('next', 2500, 1500)
  const { view } = open({ left: 0, top: 0, right: 90_000, bottom: 90_000 }, '', {}, [start, far, next]).camera
  const [x, y] = [next.x * view.zoom + view.x, next.y * view.zoom + view.y]
  const isBeside = x + 200 * view.zoom <= size.width - map.width || x >= size.width
  const isAbove = y + 150 * view.zoom <= size.height - map.height || y >= size.height
  expect([isBeside || isAbove, view.x >= 40, view.y >= 40]).toEqual([true, true, true])
})

test('a blueprint opens where it was left, and an address has the last word', () => {
  const box = { left: 0, top: 0, right: 100, bottom: 100 }
  const first = open(box)
  first.camera.panViewX(-300, 50)
  first.camera.zoomTo(0.4, { x: 10, y: 10 })
  first.view.storePosition('flow')
  expect(open(box, '', first.stored).camera.view).toEqual(first.camera.view)
  const linked = open(box, 'position.zoomScale=0.6', first.stored)
  expect(linked.camera.getPosition()).toEqual({ ...first.camera.getPosition(), zoomScale: 0.6 })
  expect(open(box, '', { 'blueprint-position:flow': '{"zoomScale":' }).camera.view.zoom).toBe(1)
})

test('an address whose place makes no sense still shows the blocks', () => {
  const box = { left: 1000, top: 1000, right: 1400, bottom: 1200 }
  const { view } = open(box, 'position.blueprintOffsetX=NaN&position.zoomScale=0.5').camera
  expect(view.zoom).toBe(0.5)
  expect(Math.abs(1200 * view.zoom + view.x - 800)).toBeLessThan(2)
})
