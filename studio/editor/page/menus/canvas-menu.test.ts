// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createSelection } from '../../ground/selection'
import { createLifetime } from '#core/events/lifetime'
import { block } from '../../ground/test-blocks'
import { createCanvasMenu, type CanvasMenuOptions } from './canvas-menu'
import type { MenuItem } from './context-menu'

let lifetime = createLifetime()
afterEach(() => {
  lifetime.dispose()
  lifetime = createLifetime()
})

function setUp(mayEdit = true) {
  document.body.innerHTML = '<main class="main-print"><input /><button></button></main>'
  const [blocks, selection] = [createBlocks(), createSelection()]
  blocks.put([block('a')])
  const opened: { texts: unknown[]; items: MenuItem[]; x: number; y: number }[] = []
  const createAction = vi.fn(async () => undefined)
  const emit = (_: string, { clientX, clientY }: MouseEvent, [items]: MenuItem[][], x: number, y: number) =>
    opened.push({ texts: items!.map(({ text }) => text), items: items!, x: clientX + x, y: clientY + y })
  const under = { head: null as string | null, block: null as object | null }
  createCanvasMenu({
    blocks,
    selection,
    lifetime,
    canEdit: () => mayEdit,
    hub: { emit },
    state: { grid_size: 32 },
    layout: { layoutAllowed: () => false },
    popups: { addBlock: { make: createAction } },
    canvas: {
      gestures: [],
      view: {},
      pointer: { last: { point: { x: 0, y: 0 } }, partUnder: () => under },
      stage: { size: { width: 1000, height: 600 } },
      camera: { view: { x: 100, y: 50, zoom: 0.5 }, toCanvas: (point: object) => point },
      scene: {
        blocks: new Map([['a', { x: 200, y: 100, shape: { height: 300 } }]]),
        blocksIn: () => [],
        blockAt: () => under.block,
      },
    },
  } as unknown as CanvasMenuOptions)
  const press = (button = -1) =>
    window.dispatchEvent(new PointerEvent('contextmenu', { button, clientX: 1, clientY: 1, cancelable: true }))
  return { createAction, opened, press, selection, under }
}

test('who may not edit is offered nothing that adds a block', () => {
  const { opened, press } = setUp(false)
  press()
  expect(opened[0]!.texts).toEqual(['Go to center', 'Add marker', 'Reload'])
})

test('a key opens it under the selected block, or in the middle', () => {
  const { opened, press, selection } = setUp()
  press()
  selection.select(['a'])
  press()
  expect(opened.map(({ x, y }) => [x, y])).toEqual([
    [500, 300],
    [200, 250],
  ])
})

test('a double click on an entry adds one block, and the next menu another one', () => {
  const { createAction, opened, press } = setUp()
  press()
  press()
  for (const { items } of opened) {
    const { fn } = items.find(({ text }) => text === 'Add comment')!
    fn!()
    fn!()
  }
  expect(createAction).toHaveBeenCalledTimes(2)
})

test("a field keeps the browser's menu, and a mouse has its own way", () => {
  const { opened, press } = setUp()
  press(2)
  document.querySelector('input')!.focus()
  const isLeft = press()
  document.querySelector('button')!.focus()
  const isTaken = !press()
  expect([isLeft, isTaken, opened.length]).toEqual([true, true, 1])
})

test.each([
  ['empty canvas', null, null, 1],
  ['a frame', null, { record: { type: 'group' } }, 1],
  ["a block's name beyond its block", 'a', null, 0],
  ['a block', null, { record: { type: 'x' } }, 0],
])('a right press on %s decides, wherever the canvas is at the release', (_name, head, found, menus) => {
  const { opened, under } = setUp()
  const main = document.querySelector('main')!
  const send = (type: string) =>
    main.dispatchEvent(Object.assign(new PointerEvent(type, { button: 2, bubbles: true }), { x: 0, y: 0 }))
  Object.assign(under, { head, block: found })
  send('pointerdown')
  Object.assign(under, { head: null, block: null })
  send('pointerup')
  expect(opened).toHaveLength(menus)
})
