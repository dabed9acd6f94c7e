// @vitest-environment happy-dom
import { createEventhub } from '#core/events/eventhub'
import { afterEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import { createLifetime } from '#core/events/lifetime'
import { createContextMenu, menuPlace, type MenuGroups } from './context-menu'
import ContextmenuView from './ContextmenuView.vue'

let unmount = () => {}
afterEach(() => unmount())

function setUp() {
  const hub = createEventhub()
  const { contextMenu } = createContextMenu(hub, createLifetime())
  const onClose = () => void (contextMenu.value = null)
  const app = createApp(() => contextMenu.value && h(ContextmenuView, { menu: contextMenu.value, onClose }))
  app.mount(document.body.appendChild(document.createElement('div')))
  unmount = () => app.unmount()
  const find = (what: string) => [...document.querySelectorAll<HTMLElement>(what)]
  const open = async (groups: MenuGroups, ctrlKey = false) => {
    hub.emit('contextmenu:open', new MouseEvent('contextmenu', { clientX: 10, clientY: 10, ctrlKey }), groups, 0, 0)
    await nextTick()
  }
  return { open, find }
}

test.each([
  ['right of the pointer', 100, 100],
  ['left of it where the window ends', 950, 850],
  ['never closer than 8 to the other edge', 60, 8, 100],
])('a menu 100 wide stands %s', (_, point, expected, end = 1000) => {
  expect(menuPlace(point, 100, end)).toBe(expected)
})

test('an entry runs once, with its arguments and the click, and the menu closes', async () => {
  const { open, find } = setUp()
  const fn = vi.fn()
  await open([[{ header: 'Layout' }, { text: 'Tidy', fn, args: ['tidy'] }], [{ text: 'Reload' }]])
  expect([find('h3').length, find('hr').length, find('button').length]).toEqual([1, 1, 2])
  find('button')[0]!.click()
  await nextTick()
  expect(fn.mock.calls).toEqual([['tidy', expect.any(MouseEvent)]])
  expect(find('.menu')).toEqual([])
})

test('Escape closes it, and with Ctrl held the browser shows its own', async () => {
  const { open, find } = setUp()
  await open([[{ text: 'Reload' }]], true)
  expect(find('.menu')).toEqual([])
  await open([[{ text: 'Reload' }]])
  find('.menu')[0]!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  await nextTick()
  expect(find('.menu')).toEqual([])
})
