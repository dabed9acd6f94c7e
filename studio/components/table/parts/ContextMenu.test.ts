// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { createApp, nextTick, type App } from 'vue'
import ContextMenu from './ContextMenu.vue'

let app: App
afterEach(() => {
  app.unmount()
  vi.restoreAllMocks()
})

const labels = () => [...document.querySelectorAll('button')].map((entry) => entry.textContent.trim())

test('the keyboard goes into the list that it opens, and back', async () => {
  const items = [{ label: 'Filters', submenu: [{ label: 'By IP' }] }, { label: 'Nothing' }]
  app = createApp(ContextMenu, { x: 1, y: 1, items })
  app.mount(document.createElement('div'))
  const press = async (key: string) => {
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    await nextTick()
    await nextTick()
    return document.activeElement!.textContent.trim()
  }
  expect(await press('ArrowDown')).toBe('Filters')
  expect(await press('ArrowRight')).toBe('By IP')
  expect(await press('ArrowLeft')).toBe('Filters')
  expect(labels()).toEqual(['Filters', 'Nothing'])
})

test('an entry opens and closes its own list, or does its work and closes the menu', async () => {
  const close = vi.fn()
  const filter = vi.fn()
  const items = [
    { label: 'Filters', submenu: [{ label: 'By IP', action: filter }, { label: 'Nothing' }] },
    { label: 'Nothing' },
  ]
  app = createApp(ContextMenu, { x: 1, y: 1, items, onClose: close })
  app.mount(document.createElement('div'))
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 1) // every press within one millisecond
  const press = async (at: number) => {
    document.querySelectorAll('button')[at]!.click()
    await nextTick()
  }
  await press(0)
  expect(labels()).toEqual(['Filters', 'Nothing', 'By IP', 'Nothing'])
  await press(0)
  expect(labels()).toEqual(['Filters', 'Nothing'])
  await press(1)
  await press(0)
  await press(3)
  expect([filter.mock.calls.length, close.mock.calls.length]).toEqual([0, 0])
  await press(2)
  expect([filter.mock.calls.length, close.mock.calls.length]).toEqual([1, 1])
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  expect(close).toHaveBeenCalledTimes(2)
})
