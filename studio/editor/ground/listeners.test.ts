import { expect, test, vi } from 'vitest'
import { createLifetime } from '#core/events/lifetime'
import { createListeners } from './listeners'

const broken = () => {
  throw new Error('a broken room')
}

test.each([
  [
    'a change reaches everybody who follows it',
    (next: () => void) => {
      const { add, tell } = createListeners()
      add(broken)
      add(next)
      tell()
    },
  ],
  [
    'everything that was started ends',
    (next: () => void) => {
      const { own, dispose } = createLifetime()
      own(next)
      own(broken)
      dispose()
    },
  ],
])('%s, whatever happens to one of them', (_, run) => {
  const later = vi.spyOn(globalThis, 'queueMicrotask').mockImplementation(() => {})
  const next = vi.fn()
  run(next)
  expect(next).toHaveBeenCalled()
  expect(later.mock.calls[0]![0]).toThrow('a broken room')
})
