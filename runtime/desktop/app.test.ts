import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp } from './app'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const after = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

test.each<[string, (() => Promise<unknown>)[], number]>([
  ['nobody', [], 0],
  ['the slower of two', [() => after(300), () => after(2000)], 2000],
  ['one that fails, and another', [() => Promise.reject(new Error('no')), () => after(300)], 300],
  ['one that never ends', [() => new Promise(() => {})], 5000],
])('quitting waits for %s', async (_, ends, ms) => {
  const steps: string[] = []
  const { app } = createApp(
    {
      name: 'x',
      version: '0',
      dataDir: '/x',
      appDir: '/x',
      icon: '/x',
      log: () => {},
      exit: () => void steps.push('exit'),
    },
    {
      webEngine: () => null,
      locked: () => {},
      ready: async () => {},
      mayQuit: async () => true,
      stop: async () => void steps.push('windows closed'),
    },
  )
  for (const end of ends) app.on('will-quit', (waitFor) => waitFor(end()))
  app.quit()
  await vi.advanceTimersByTimeAsync(Math.max(0, ms - 1))
  if (ms) expect(steps).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(steps).toEqual(['windows closed', 'exit'])
})
