// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { watchComingBack } from './coming-back'

afterEach(() => void vi.useRealTimers())

test('the first sign of somebody after a while tells it, once; so does a clock that was set back', () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 31, 23, 50) })
  const back = vi.fn()
  const stop = watchComingBack(back)
  const move = () => window.dispatchEvent(new Event('pointermove'))
  for (let minute = 0; minute < 10; minute++) {
    vi.advanceTimersByTime(60_000)
    move()
  }
  expect(back).not.toHaveBeenCalled()
  vi.advanceTimersByTime(8 * 3_600_000)
  move()
  move()
  expect(back).toHaveBeenCalledTimes(1)
  vi.setSystemTime(new Date(2026, 11, 31, 12))
  window.dispatchEvent(new Event('focus'))
  expect(back).toHaveBeenCalledTimes(2)
  stop()
  vi.advanceTimersByTime(3_600_000)
  move()
  expect(back).toHaveBeenCalledTimes(2)
})
