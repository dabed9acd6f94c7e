import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createEngine } from './engine'
import type { Engine } from './engine'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function setUp() {
  const happened: string[] = []
  const browser = { starts: true, isNeeded: true, die: () => {} }
  const engine = createEngine({
    async start() {
      happened.push('start')
      if (!browser.starts) throw new Error('no memory')
      let close = () => {}
      const closed = new Promise<void>((resolve) => (close = browser.die = resolve))
      const quit = async () => {
        await new Promise((resolve) => setTimeout(resolve, 1000))
        happened.push('end')
        close()
      }
      return { browser: { closed, quit } } as unknown as Engine
    },
    lost() {
      happened.push('lost')
      return browser.isNeeded
    },
    gaveUp: () => happened.push('gave up'),
    log: () => {},
  })
  return { engine, happened, browser }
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

test('a browser that died starts again for those who need it, and one that never started for the next', async () => {
  const { engine, happened, browser } = setUp()
  await engine.running()
  browser.die()
  await vi.advanceTimersByTimeAsync(0)
  browser.isNeeded = false
  browser.die()
  await vi.advanceTimersByTimeAsync(0)
  expect(happened).toEqual(['start', 'lost', 'start', 'lost'])
  browser.starts = false
  await expect(engine.running()).rejects.toThrow('no memory')
  engine.rest()
  browser.starts = true
  await vi.advanceTimersByTimeAsync(0)
  await engine.running()
  expect(happened.slice(4)).toEqual(['start', 'start'])
})
