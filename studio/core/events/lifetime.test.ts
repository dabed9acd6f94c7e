import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { createEventhub } from './eventhub'
import { createLifetime } from './lifetime'
import { useListener } from './use-listener'

test('what comes after the end neither hears anything nor stays', async () => {
  const [window, hub, lifetime] = [new EventTarget(), createEventhub(), createLifetime()]
  const [heard, ended] = [vi.fn(), vi.fn()]
  const start = () => {
    lifetime.listen(window, 'blur', heard)
    lifetime.follow(hub, 'site:online', heard)
    lifetime.after(0, heard)
    lifetime.own(ended)
  }
  start()
  lifetime.dispose()
  start()
  window.dispatchEvent(new Event('blur'))
  hub.emit('site:online')
  await new Promise((resolve) => setTimeout(resolve, 5))
  expect([heard.mock.calls.length, ended.mock.calls.length]).toEqual([0, 2])
})

test('a component hears the window for as long as it lives, also what it captures', () => {
  const window = new EventTarget() as Window
  const heard = vi.fn()
  const component = effectScope()
  component.run(() => useListener(window, 'blur', heard, { capture: true }))
  window.dispatchEvent(new Event('blur'))
  component.stop()
  window.dispatchEvent(new Event('blur'))
  expect(heard).toHaveBeenCalledOnce()
})
