// @vitest-environment happy-dom
import { createApp, nextTick } from 'vue'
import { expect, it, vi } from 'vitest'
import { EDITOR } from '../../use-editor'
import EditTag from './EditTag.vue'

it('the arrows go through the colours; only a press takes one', async () => {
  vi.stubGlobal('pin_draw_types', ['value', 'flow', 'array'])
  const save = vi.fn(async () => {})
  const onClose = vi.fn()
  const page = document.body.appendChild(document.createElement('div'))
  const app = createApp(EditTag, { tag: { name: 'orders' }, save, onClose })
  app.provide(EDITOR, { colors: () => ({}), canvas: {}, blocks: {}, username: () => '', notify: vi.fn() } as never)
  app.mount(page)

  const stops = page.querySelectorAll<HTMLElement>('[role=radio][tabindex="0"]')
  expect(Array.from(stops, ({ textContent }) => textContent)).toEqual(['value'])
  stops[0]!.focus()
  for (const key of ['ArrowRight', 'ArrowDown']) {
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    await nextTick()
  }
  expect(save).not.toHaveBeenCalled()
  const focused = document.activeElement as HTMLElement
  focused.click()
  await vi.waitFor(() => expect(onClose).toHaveBeenCalled())
  expect(save).toHaveBeenCalledExactlyOnceWith({ name: 'orders', color: 'array' })
  app.unmount()
})
