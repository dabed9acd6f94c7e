// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { typingPause } from './typing-pause'

test('whoever types is waited for until they pause or leave the field', async () => {
  vi.useFakeTimers()
  const field = document.body.appendChild(document.createElement('textarea'))
  const ended = vi.fn()
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
  void typingPause().then(ended)
  await pass(0)
  expect(ended).toHaveBeenCalledTimes(1)

  field.focus()
  void typingPause().then(ended)
  for (let key = 0; key < 5; key++) {
    await pass(1500)
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))
  }
  expect(ended).toHaveBeenCalledTimes(1)
  await pass(2200)
  expect(ended).toHaveBeenCalledTimes(2)

  void typingPause().then(ended)
  field.blur()
  await pass(100)
  expect(ended).toHaveBeenCalledTimes(3)
  vi.useRealTimers()
})
