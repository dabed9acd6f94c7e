import { afterEach, expect, test, vi } from 'vitest'
import { capture } from './capture'
import type { NativePlace } from './window'

afterEach(() => void vi.useRealTimers())

test('a minimised window is pictured as it is now, not as it was drawn last', async () => {
  vi.useFakeTimers()
  let drawn = 'before'
  const waiting: ((answer: { data: string }) => void)[] = []
  /** The browser leaves a picture waiting until another one is asked for, and draws after that. */
  const picture = () =>
    new Promise((resolve) => {
      if (waiting.push(resolve) < 2) return
      const data = Buffer.from(drawn.padStart(40)).toString('base64')
      for (const answer of waiting.splice(0)) answer({ data })
      drawn = 'now'
    })
  const send = (command: string) => (command === 'Page.captureScreenshot' ? picture() : Promise.resolve({}))
  const taken = capture({ host: { session: { send } } } as unknown as NativePlace, null)
  await vi.advanceTimersByTimeAsync(5000)
  expect(
    Buffer.from((await taken).png)
      .toString()
      .trim(),
  ).toBe('now')
})
