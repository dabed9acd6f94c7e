import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createEngine } from './engine'
import type { Engine } from './engine'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function setUp() {
  const happened: string[] = []
  const engine = createEngine({
    async start() {
      happened.push('start')
      let close = () => {}
      const closed = new Promise<void>((resolve) => (close = resolve))
      const quit = async () => {
        await new Promise((resolve) => setTimeout(resolve, 1000))
        happened.push('end')
        close()
      }
      return { browser: { closed, quit } } as unknown as Engine
    },
    lost: () => happened.push('lost'),
    gaveUp: () => happened.push('gave up'),
    log: () => {},
  })
  return { engine, happened }
}

test('a browser that nobody needs ends, and starts again once it is gone', async () => {
  const { engine, happened } = setUp()
  await engine.running()
  engine.rest()
  await vi.advanceTimersByTimeAsync(4 * 60_000)
  await engine.running()
  await vi.advanceTimersByTimeAsync(4 * 60_000)
  expect(happened).toEqual(['start'])
  engine.rest()
  await vi.advanceTimersByTimeAsync(5 * 60_000)
  const again = engine.running()
  await vi.advanceTimersByTimeAsync(1000)
  await again
  expect(happened).toEqual(['start', 'end', 'start'])
  const stopped = engine.stop()
  await vi.advanceTimersByTimeAsync(1000)
  await stopped
  expect(happened).toEqual(['start', 'end', 'start', 'end'])
})
