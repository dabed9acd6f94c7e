import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { createEventhub, useEvent } from './eventhub'

test('every handler has run, in order and with all arguments, when emit returns', () => {
  const hub = createEventhub()
  const heard: unknown[] = []
  const first = (...args: unknown[]) => {
    heard.push(['first', ...args])
    hub.off('connection:socket:changed', first)
  }
  hub.on('connection:socket:changed', first)
  hub.on('connection:socket:changed', (previous) => heard.push(previous))
  hub.emit('connection:socket:changed', '1', '2')
  hub.emit('connection:socket:changed', '3', '4')
  hub.emit('site:online')
  expect(heard).toEqual([['first', '1', '2'], '1', '3'])
})

test("a handler's fault is reported and stops nobody else", () => {
  const later = vi.spyOn(globalThis, 'queueMicrotask').mockImplementation(() => {})
  const hub = createEventhub()
  const next = vi.fn()
  hub.on('site:online', () => {
    throw new Error('a broken screen')
  })
  hub.on('site:online', next)
  hub.emit('site:online')
  expect(next).toHaveBeenCalled()
  expect(later.mock.calls[0]![0]).toThrow('a broken screen')
})

test('a component hears an event for as long as it lives', () => {
  const hub = createEventhub()
  const heard = vi.fn()
  const component = effectScope()
  component.run(() => useEvent('theme:change', heard, hub))
  hub.emit('theme:change', 'blue')
  component.stop()
  hub.emit('theme:change', 'dark')
  expect(heard.mock.calls).toEqual([['blue']])
})

// Never run: each of these lines must fail to compile.
export function misuse(): void {
  const hub = createEventhub()
  // @ts-expect-error: no event has this name
  hub.emit('site:onlin')
  // @ts-expect-error: it carries a text
  hub.emit('theme:change', 3)
  // @ts-expect-error: it carries something
  hub.emit('show-login-keep')
  // @ts-expect-error: it carries nothing
  hub.emit('site:online', 'now')
  // @ts-expect-error: an event of the editor, with a mode that there isn't
  hub.emit('bp:layout', { mode: 'scatter' })
  // @ts-expect-error: a text is no markup
  hub.emit('notifications:open', { timeout: 1, body: '<b>' })
  // @ts-expect-error: no event has this name
  hub.on('theme:changed', () => {})
  // @ts-expect-error: it carries a text
  hub.on('theme:change', (theme: number) => theme)
  // @ts-expect-error: it carries a text
  hub.off('theme:change', (theme: number) => theme)
  // @ts-expect-error: it carries a text
  useEvent('theme:change', (theme: number) => theme)
}
