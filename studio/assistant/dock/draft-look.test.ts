/*
 * Drives the draft look with fake timers through a burst of changes, the pause after it and a new
 * first change.
 */
import { createLifetime } from '#core/events/lifetime'
import { afterEach, expect, test, vi } from 'vitest'
import { createDraftLook } from './draft-look'

afterEach(() => void vi.useRealTimers())

test('a draft is looked at as soon as its blueprint changes, and then once more when all is calm again', () => {
  vi.useFakeTimers()
  const look = vi.fn()
  const changed = createDraftLook(createLifetime(), look)
  changed()
  expect(look).toHaveBeenCalledTimes(1)
  // Steps of 400 ms stay below the pause of 1000 ms, so each change restarts the timer before it
  // fires.
  for (let more = 0; more < 9; more++) {
    vi.advanceTimersByTime(400)
    changed()
  }
  expect(look).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(5000)
  expect(look).toHaveBeenCalledTimes(2)
  changed()
  expect(look).toHaveBeenCalledTimes(3)
})
