// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { createLifetime } from '#core/events/lifetime'
import { followPresses } from '#core/keys-and-pointer/second-press'
import { createPointer, type PointerOptions, type Press, type Release } from './pointer'

let lifetime = createLifetime()
afterEach(() => {
  lifetime.dispose()
  lifetime = createLifetime()
})

test('seen from afar a block can be held by its name, also where that reaches over another one or the ground', async () => {
  document.body.innerHTML = '<div class="main-print"><canvas></canvas></div>'
  const [main, paper] = [document.querySelector<HTMLElement>('.main-print')!, document.querySelector('canvas')!]
  const at = (guid: string, x: number, type = 'x') => ({ guid, x, y: 0, record: { type }, shape: { width: 100 } })
  const [start, next, frame] = [at('start', 0), at('next', 150), at('frame', 0, 'group')]
  const presses: Press[] = []
  const note = (press: Press) => {
    presses.push(press)
    return null
  }
  const pointer = createPointer({
    camera: { view: { x: 0, y: 0, zoom: 0.1 }, toCanvas: (point: object) => point, onMove: () => () => {} },
    scene: {
      frames: [],
      blockAt: ({ x }: { x: number }) => [start, next].find((block) => x >= block.x && x < block.x + 100) ?? frame,
    },
    nameAt: ({ x }: { x: number }, under: string | null) => (x < 200 ? `start over ${under}` : null),
    gestures: () => [note],
    moveSoon: requestAnimationFrame,
  } as unknown as PointerOptions)
  pointer.listen(main, lifetime)

  for (const clientX of [50, 120, 170])
    paper.dispatchEvent(new PointerEvent('pointerdown', { clientX, clientY: 5, bubbles: true }))
  expect(presses.map(({ head }) => head)).toEqual(['start over start', 'start over null', 'start over next'])

  paper.dispatchEvent(new PointerEvent('pointermove', { clientX: 120, clientY: 5, bubbles: true }))
  await vi.waitFor(() => expect(paper.dataset.under).toBe('head'))
})

test('Escape gives up what is dragged, and does nothing else', () => {
  document.body.innerHTML = '<div class="main-print"></div>'
  const main = document.querySelector<HTMLElement>('.main-print')!
  const released: string[] = []
  const hold = { move() {}, release: ({ event }: Release) => void released.push(event.type) }
  const camera = { view: { zoom: 1 }, toCanvas: (point: object) => point, onMove: () => () => {} }
  const scene = { frames: [], blockAt: () => null }
  createPointer({
    camera,
    scene,
    nameAt: () => null,
    gestures: () => [() => hold],
  } as unknown as PointerOptions).listen(main, lifetime)
  const elsewhere = vi.fn()
  lifetime.listen(window, 'keydown', elsewhere)
  const escape = () => document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))

  main.dispatchEvent(new PointerEvent('pointerdown'))
  escape()
  main.dispatchEvent(new PointerEvent('pointerup'))
  expect([released, elsewhere.mock.calls.length]).toEqual([['pointercancel'], 0])
  escape()
  expect(elsewhere).toHaveBeenCalledOnce()
})

test('the second press of a double click is not meant for what the first one has brought under the pointer', () => {
  document.body.innerHTML = '<div class="main-print"><button></button><button></button><p></p></div>'
  const main = document.querySelector<HTMLElement>('.main-print')!
  const [row, next, ground] = main.children as unknown as HTMLElement[]
  const heard: (Element | string)[] = []
  for (const type of ['click', 'dblclick'])
    lifetime.listen(main, type, ({ target }) => void heard.push(type, target as Element))
  createPointer({
    camera: { view: { zoom: 1 }, toCanvas: (point: object) => point, onMove: () => () => {} },
    scene: { frames: [], blockAt: () => null },
    nameAt: () => null,
    gestures: () => [({ target }: Press) => void heard.push(target)],
  } as unknown as PointerOptions).listen(main, lifetime)
  const press = (element: Element, detail: number, x: number) => {
    heard.length = 0
    element.dispatchEvent(Object.assign(new PointerEvent('pointerdown', { bubbles: true }), { x, y: 0 }))
    for (const type of ['mousedown', 'click', ...(detail > 1 ? ['dblclick'] : [])])
      element.dispatchEvent(new MouseEvent(type, { detail, bubbles: true }))
    return [...heard]
  }

  followPresses(window)
  for (const other of [next!, ground!]) {
    expect(press(row!, 1, 50)).toEqual(['click', row])
    expect(press(other, 2, 51)).toEqual([])
    // The browser counts anew where the hand has moved a little.
    expect(press(other, 1, 53)).toEqual([])
    expect(press(row!, 2, 51)).toEqual(['click', row, 'dblclick', row])
  }
  expect(press(ground!, 1, 90)).toEqual([ground, 'click', ground])
})
