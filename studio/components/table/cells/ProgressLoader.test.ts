// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick, shallowReactive } from 'vue'
import ProgressLoader from './ProgressLoader.vue'

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }))
afterEach(() => void vi.useRealTimers())

test.each([
  ['from its start time', { autoIncrement: true, startTime: 970 }, 30],
  ['from its progress', { autoIncrement: true, progress: 30 }, 30],
])('counts a percent a second %s, and stops when it is full', async (_, counting, start) => {
  const props = shallowReactive<{ width: number; autoIncrement?: boolean }>({ width: 100, ...counting })
  const place = document.createElement('div')
  const app = createApp({ render: () => h(ProgressLoader, props) })
  app.mount(place)
  const filled = () => Number(place.querySelectorAll('rect')[1]!.getAttribute('width'))
  expect(filled()).toBe(start)
  await vi.advanceTimersByTimeAsync(5000)
  expect(filled()).toBe(start + 5)
  props.autoIncrement = false
  await nextTick()
  expect(vi.getTimerCount()).toBe(0)
  props.autoIncrement = true
  await vi.advanceTimersByTimeAsync(100_000)
  expect([filled(), vi.getTimerCount()]).toEqual([100, 0])
  app.unmount()
})
