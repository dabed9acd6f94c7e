// @vitest-environment happy-dom
import { keyboardHeld } from '#core/window/desktop'
import { createEventhub } from '#core/events/eventhub'
import { expect, test } from 'vitest'
import { createApp } from 'vue'
import { block } from '../../ground/test-blocks'
import { EDITOR } from '../../use-editor'
import ActionMenu from './ActionMenu.vue'

test('the arrow keys go round the menu, and the canvas leaves them alone meanwhile', () => {
  const app = createApp(ActionMenu, { action: block('a', { type: 'trigger_custom_function' }) })
  const hub = createEventhub()
  app.provide(EDITOR, { canvas: {}, controls: { canRun: () => true }, hub, types: { types: {} } } as never)
  app.mount(document.body.appendChild(document.createElement('div')))
  const entries = [...document.querySelectorAll('button')]
  const press = (key: string) => {
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    return entries.indexOf(document.activeElement as HTMLButtonElement)
  }
  const last = entries.length - 1
  expect(last).toBeGreaterThan(0)
  expect([press('ArrowUp'), press('ArrowDown'), press('ArrowDown'), press('ArrowUp')]).toEqual([last, 0, 1, 0])
  expect(keyboardHeld()).toBe(true)
  app.unmount()
  expect(keyboardHeld()).toBe(false)
})
