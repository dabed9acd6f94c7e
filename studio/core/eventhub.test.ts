import { expect, test, vi } from 'vitest'
import { createEventhub } from './eventhub'

test('every handler has run, in order and with all arguments, when emit returns', () => {
  const hub = createEventhub()
  const heard: unknown[] = []
  const first = (...args: unknown[]) => {
    heard.push(['first', ...args])
    hub.off('a', first)
  }
  hub.on('a', first)
  hub.on('a', (value: number) => heard.push(value))
  hub.emit('a', 1, 2)
  hub.emit('a', 3)
  hub.emit('nobody', 4)
  expect(heard).toEqual([['first', 1, 2], 1, 3])
})

test("a handler's fault is reported and stops nobody else", () => {
  const later = vi.spyOn(globalThis, 'queueMicrotask').mockImplementation(() => {})
  const hub = createEventhub()
  const next = vi.fn()
  hub.on('a', () => {
    throw new Error('a broken screen')
  })
  hub.on('a', next)
  hub.emit('a')
  expect(next).toHaveBeenCalled()
  expect(later.mock.calls[0]![0]).toThrow('a broken screen')
})
