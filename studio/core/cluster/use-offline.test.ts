import { afterEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { eventhub } from '../events/eventhub'
import { GRACE_MS, useOffline } from './use-offline'

afterEach(() => void vi.useRealTimers())

it('who only wants to hear of a longer loss hears nothing of a short one', () => {
  vi.useFakeTimers()
  const scope = effectScope()
  const [atOnce, later] = scope.run(() => [useOffline(), useOffline(GRACE_MS)])!
  const told = (['closed', 'open', 'closed'] as const).map((state) => {
    eventhub.emit('connection:state', state)
    const now = [atOnce.value, later.value]
    vi.advanceTimersByTime(GRACE_MS - 1)
    return [...now, later.value]
  })
  expect(told).toEqual([
    [true, false, false],
    [false, false, false],
    [true, false, false],
  ])
  vi.advanceTimersByTime(1)
  expect(later.value).toBe(true)
  scope.stop()
})
