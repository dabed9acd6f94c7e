// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { createCamera } from '../../canvas/camera'
import { createLifetime } from '#core/events/lifetime'
import { createBlockKeys } from './block-keys'

let lifetime = createLifetime()
afterEach(() => {
  lifetime.dispose()
  lifetime = createLifetime()
})

const pin = (state: string) => `<div class="${state}" bp-pin-drag="in" tabindex="0"></div>`
const selected = (content: string) =>
  `<div class="item"><button class="other"></button></div><div class="item active">${content}</div>`

const setting = '<button class="setting"></button>'

test.each([
  ['the first open pin', selected(`<button></button>${pin('connected')}${pin('disconnected')}`), 'disconnected'],
  [
    'a setting that is needed',
    selected(`${setting}<button class="setting a"><i class="need"></i></button>${pin('disconnected')}`),
    'setting a',
  ],
  ['the first pin, where all are connected', selected(`<button></button>${pin('connected')}`), 'connected'],
  ['the field of a block without pins', selected('<textarea class="field"></textarea>'), 'field'],
  [
    'the name of a frame',
    `${selected('').replace('active', '')}<i class="group active"><button class="name"></button></i>`,
    'name',
  ],
  ['another block, where none is selected', selected('').replace('active', ''), 'other'],
])('from the canvas Tab leads to %s', (_, page, expected) => {
  document.body.innerHTML = `${page}<button class="undo"></button>`
  const wiring = { isConnecting: () => false }
  const { nextPin } = createBlockKeys({ wiring, lifetime } as never)
  expect(nextPin(new KeyboardEvent('keydown', { key: 'Tab' }))?.className).toBe(expected)
})

test('from the canvas Shift+Tab leads to the settings', () => {
  document.body.innerHTML = selected(`${setting}${pin('disconnected')}`)
  const { nextPin } = createBlockKeys({ wiring: { isConnecting: () => false }, lifetime } as never)
  expect(nextPin(new KeyboardEvent('keydown', { key: 'Tab', shiftKey: true }))?.className).toBe('setting')
})

test.each([
  ['the last pin of the block before', '', 'connected'],
  ['what stands behind its pins', '<button class="more"></button>', null],
])('from the first stop of a block Shift+Tab leads to %s', (_, behind, expected) => {
  const before = `<div class="item"><button></button>${pin('connected').replace('"0"', '"-1"')}${behind}</div>`
  document.body.innerHTML = `<div data-editable>${before}<div class="item active">${setting}${pin('disconnected')}</div></div>`
  document.querySelector<HTMLElement>('.setting')!.focus()
  const { nextPin } = createBlockKeys({ wiring: { isConnecting: () => false }, lifetime } as never)
  const press = (shiftKey: boolean) => nextPin(new KeyboardEvent('keydown', { key: 'Tab', shiftKey }))
  // Only this pin has to be found here. All others are where the browser's own Tab leads.
  expect([press(true)?.className ?? null, press(false)]).toEqual([expected, null])
})

test.each([
  ['from afar the block comes near', 'item', 0.3, [['a']], 0],
  ['the view goes to the end of a wide frame', 'group', 1, [], -2040],
])('where Tab leads is seen: %s', (_, type, zoom, near, x) => {
  vi.stubGlobal('requestAnimationFrame', (next: () => void) => next())
  const block = `<div class="${type}" bp-action-guid="a"><button></button></div>`
  document.body.innerHTML = `<div class="canvas"><div class="blueprint-template">${block}</div></div>`
  const [canvas, button] = [document.querySelector('.canvas')!, document.querySelector('button')!]
  canvas.getBoundingClientRect = () => new DOMRect(0, 0, 1000, 800)
  button.getBoundingClientRect = () => new DOMRect(3000, 100, 30, 30)
  const [camera, focusAction, select] = [createCamera(), vi.fn(), vi.fn()]
  camera.show({ x: 0, y: 0 }, { x: 0, y: 0 }, zoom)
  const scene = { blocks: new Map([['a', { record: { type } }]]) }
  createBlockKeys({ canvas: { camera, focusAction, scene }, selection: { select }, wiring: {}, lifetime } as never)
  button.dispatchEvent(new KeyboardEvent('keyup', { key: 'Tab', bubbles: true }))
  vi.unstubAllGlobals()
  expect(select).toHaveBeenCalledWith(['a'])
  expect(focusAction.mock.calls).toEqual(near)
  expect(camera.view.x + 0).toBe(x)
})
