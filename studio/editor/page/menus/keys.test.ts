// @vitest-environment happy-dom
import { holdKeyboard } from '#core/window/desktop'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createSelection } from '../../ground/selection'
import { block } from '../../ground/test-blocks'
import { createKeys } from './keys'
import { createRemoveSelected } from './remove-selected'

const ran = vi.fn<(what: string) => void>()
const says = (what: string) => () => ran(what)
let dispose: () => void
let isLayingOut = false
let setBlocks: (count: number, selected: number) => void

beforeEach(() => {
  ran.mockClear()
  const blocks = createBlocks()
  const selection = createSelection()
  const removeActions = (guids: Iterable<string>) => (ran(`remove ${[...guids].length}`), true)
  const wiring = {
    clearHighlight: says('clear highlight'),
    removeActions,
    clearPin: says('clear pin'),
    connectByKey: says('connect'),
    isConnecting: () => false,
  }
  setBlocks = (count, selected) => {
    const made = Array.from({ length: count }, (_, at) => block(`b${at}`))
    blocks.put(made)
    selection.select(made.slice(0, selected).map(({ _meta }) => _meta.guid))
  }
  ;({ dispose } = createKeys({
    blocks,
    selection,
    wiring,
    removeHelpText() {},
    mayEdit: () => true,
    state: {} as never,
    hub: { emit() {}, on() {}, off() {} } as never,
    canvas: {
      camera: { panViewX: (dx = 0, dy = 0) => ran(`pan ${dx} ${dy}`), zoomBy: (by: number) => ran(`zoom ${by}`) },
      pointer: { last: { place: { x: 0, y: 0 } } },
    } as never,
    history: { save: async () => ran('save'), undoRecent: says('undo'), redoRecent: says('redo') },
    layout: {
      isBusy: () => isLayingOut,
      isPreviewing: () => false,
      keepLayoutPreview: async () => {},
      cancelLayoutPreview() {},
    },
    tools: {
      arranging: {
        groupItems: async () => ran('group'),
        horizontalAlignItems: says('row'),
        verticalAlignItems: says('column'),
        spaceItems: says('space'),
      },
      explorer: { toggleMenu: says('explorer') },
      finder: { openSearch: says('find') },
      sideMenu: { toggleMenu: says('menu') },
    },
    clipboard: { copy: says('copy'), paste: async () => ran('paste') },
    blockKeys: {
      pinAt: (target) => ((target as Element).matches('[bp-pin-drag]') ? ({ pin: 'pin' } as never) : null),
      nextPin: () => null,
    },
    addByKey: (end) => ran(end ? 'block for the pin' : 'next block'),
    removeSelected: createRemoveSelected({
      blocks,
      selection,
      wiring,
      canEdit: () => true,
      ask: async ({ text }) => (ran(text), false),
      removed() {},
    }),
  }))
})
afterEach(() => {
  dispose()
  document.body.replaceChildren()
})

function press(keys: string, target: Element = document.body): boolean {
  const [key = '', ...held] = keys === ' ' ? [keys] : keys.split(' ').reverse()
  const has = (name: string) => held.includes(name)
  const modifiers = { ctrlKey: has('Ctrl'), metaKey: has('Cmd'), shiftKey: has('Shift'), altKey: has('Alt') }
  const init = { key, ...modifiers, repeat: has('again'), bubbles: true, cancelable: true }
  return target.dispatchEvent(new KeyboardEvent('keydown', init))
}
const field = (value = '') => {
  const input = document.createElement('input')
  input.value = value
  document.body.append(input)
  input.focus()
  return input
}
const runs = () => ran.mock.calls.flat()

test.each([
  ['Ctrl =', ['zoom 0.05']],
  ['Cmd -', ['zoom -0.05']],
  ['Ctrl s', ['save']],
  ['Cmd z', ['undo']],
  ['Ctrl Shift Z', ['redo']],
  ['Ctrl y', ['redo']],
  ['Ctrl c', ['copy']],
  ['Ctrl v', ['paste']],
  ['Delete', ['remove 1']],
  ['Backspace', ['remove 1']],
  ['Escape', ['clear highlight']],
  ['e', ['explorer']],
  ['Ctrl e', []],
  ['Ctrl p', []],
  ['v', []],
  ['Ctrl Alt v', []],
  ['ArrowLeft', ['pan -50 0']],
  ['Alt ArrowLeft', []],
])('%s with a block selected', (keys, expected) => {
  setBlocks(12, 1)
  press(keys)
  expect(runs()).toEqual(expected)
})

test.each([
  ['m', 0, ['menu']],
  ['Cmd f', 0, ['find']],
  ['Shift', 0, []],
  ['Shift', 1, ['space']],
  ['Ctrl Shift', 1, []],
  ['g', 1, []],
  ['Cmd g', 2, ['group']],
  ['v', 2, ['column']],
  ['Cmd v', 2, ['paste']],
  ['h', 2, ['row']],
  ['Ctrl h', 2, []],
])('%s with %d blocks selected', (keys, selected, expected) => {
  setBlocks(12, selected)
  press(keys)
  expect(runs()).toEqual(expected)
})

test('a pin that has the keyboard gets what would go to the selected block', () => {
  setBlocks(3, 1)
  document.body.innerHTML = '<div bp-pin-drag="in"></div>'
  for (const keys of ['Enter', ' ', 'Delete']) press(keys, document.querySelector('div')!)
  press('Enter')
  expect(runs()).toEqual(['block for the pin', 'connect', 'clear pin', 'next block'])
})

test('a list in a popup has its own use for the keys', () => {
  setBlocks(3, 1)
  document.body.innerHTML = '<form role="dialog"><div tabindex="0"></div></form>'
  for (const keys of ['Enter', 'Delete', 'ArrowDown', 'Ctrl f']) press(keys, document.querySelector('div')!)
  expect(runs()).toEqual(['find'])
})

test('Enter adds no block over places that are still being worked out', () => {
  isLayingOut = true
  press('Enter')
  isLayingOut = false
  expect(runs()).toEqual([])
  press('Enter')
  expect(runs()).toEqual(['next block'])
})

test('in a field, what is typed is text', () => {
  setBlocks(3, 1)
  const input = field('text')
  input.dispatchEvent(new Event('input', { bubbles: true }))
  for (const keys of ['v', 'Backspace', 'Delete', 'ArrowLeft', 'Ctrl v', 'Ctrl z', 'Ctrl a']) {
    expect([keys, press(keys, input)]).toEqual([keys, true])
  }
  expect(runs()).toEqual([])
})

test('in a popup the last step is undone, unless text was typed there last', () => {
  document.body.innerHTML = '<form class="picker"><input id="new"><input id="typed"><button></button></form>'
  const at = (selector: string) => document.querySelector(selector)!
  at('#typed').dispatchEvent(new Event('input', { bubbles: true }))
  expect(press('Ctrl z', at('#typed'))).toBe(true)
  expect(runs()).toEqual([])
  press('Ctrl z', at('#new'))
  press('Ctrl Shift Z', at('button'))
  expect(runs()).toEqual(['undo', 'redo'])
})

test('saving from a field takes its edit first', () => {
  const input = field('text')
  press('Ctrl s', input)
  expect([runs(), document.activeElement]).toEqual([[], document.body])
})

test.each([
  ['more than half of a large blueprint goes after a question', 12, 7, ['Are you sure you want to remove 7 blocks?']],
  ['half of it goes at once', 12, 6, ['remove 6']],
  ['as does all of a small one', 10, 10, ['remove 10']],
])('%s, by Delete on the canvas and in an empty field', async (_, count, selected, expected) => {
  setBlocks(count, selected)
  press('Delete')
  await Promise.resolve()
  press('again Delete', field())
  press('Delete', field())
  await Promise.resolve()
  expect(runs()).toEqual([...expected, ...expected])
})

test('two held arrows pan at an angle', () => {
  press('ArrowLeft')
  press('ArrowUp')
  window.dispatchEvent(new KeyboardEvent('keyup', { key: 'ArrowLeft' }))
  press('ArrowUp')
  expect(runs()).toEqual(['pan -50 0', 'pan -50 0', 'pan 0 -50', 'pan 0 -50'])
})

test('keys do nothing on the canvas while the keyboard is held, or from within a dialog or popup', () => {
  setBlocks(3, 1)
  const release = holdKeyboard('picker')
  press('Delete')
  release()
  document.body.innerHTML = '<div aria-modal="true"><button></button></div>'
  press('Delete', document.querySelector('button')!)
  document.body.innerHTML = '<form class="picker"><input><button></button></form>'
  press('Delete', document.querySelector('input')!)
  press('ArrowDown', document.querySelector('button')!)
  expect(runs()).toEqual([])
})

test('commands have their places on keyboards of other alphabets', () => {
  for (const [key, code, ctrlKey] of [
    ['я', 'KeyZ', true],
    ['у', 'KeyE', false],
  ] as const)
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key, code, ctrlKey, bubbles: true }))
  expect(runs()).toEqual(['undo', 'explorer'])
})
