import { afterEach, expect, test, vi } from 'vitest'
import { createPolling } from './polling'

afterEach(() => void vi.useRealTimers())

test('polling waits for a slow cluster', () => {
  vi.useFakeTimers()
  let isBusy = false
  const poll = vi.fn()
  const polling = createPolling({ poll, isBusy: () => isBusy })
  polling.start(100)
  vi.advanceTimersByTime(200)
  isBusy = true
  vi.advanceTimersByTime(500)
  expect(poll).toHaveBeenCalledTimes(2)
  polling.stop()
  isBusy = false
  vi.advanceTimersByTime(500)
  expect(poll).toHaveBeenCalledTimes(2)
})
