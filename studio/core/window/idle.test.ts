import { afterEach, expect, test, vi } from 'vitest'
import { whenIdle } from './idle'

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

/** Takes 30 steps of 2 ms each, in a browser that is idle for `left` ms after every `pause`. */
function take30Steps({ pause, left }: { pause: number; left: number }) {
  let now = 0
  let next: (() => void) | undefined
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  vi.stubGlobal('requestIdleCallback', (run: IdleRequestCallback, { timeout = Infinity }: IdleRequestOptions) => {
    next = () => {
      now += Math.min(pause, timeout)
      const end = timeout < pause ? now : now + left
      run({ didTimeout: timeout < pause, timeRemaining: () => Math.max(0, end - now) })
    }
  })
  const steps: number[] = []
  const step = () => {
    steps.push(now)
    now += 2
    return steps.length < 30
  }
  whenIdle(step, { needed: 4, limit: 300 })
  let longest = 0
  while (next) {
    const [run, before] = [next, steps.length]
    next = undefined
    run()
    longest = Math.max(longest, steps.length - before)
  }
  return { first: steps[0], last: steps.at(-1)!, longest }
}

test.each([
  ['that is idle', { pause: 5, left: 50 }, { first: 5, longest: 23 }],
  ['that is never told so', { pause: Infinity, left: 0 }, { first: 300, longest: 4 }],
  ['that always moves', { pause: 13, left: 3 }, { first: 300, longest: 4 }],
])('a page %s gets the work done, a little at a time', (_, browser, expected) => {
  const { last, ...taken } = take30Steps(browser)
  expect(taken).toEqual(expected)
  expect(last).toBeLessThan(1000)
})
