import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { CHAINS_KEPT, createChainDrawing, curvePart } from './chain-drawing'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('keeps a few chains on screen and ends with the page', () => {
  const chains = createChainDrawing()
  chains.initializeAnimation()
  vi.advanceTimersByTime(60_000)
  const alive = new Set(chains.drawing.nodes.filter(({ fading }) => !fading).map(({ chainId }) => chainId))
  // Two chains may be growing beside the finished ones.
  expect(alive.size).toBeGreaterThan(1)
  expect(alive.size).toBeLessThanOrEqual(CHAINS_KEPT + 2)
  expect(chains.drawing.nodes.every(({ y }) => y >= 70 && y <= chains.svgHeight - 90)).toBe(true)
  chains.stop()
  expect(vi.getTimerCount()).toBe(0)
})

it('draws the connection line once until it is reset', () => {
  const chains = createChainDrawing()
  chains.animateConnectionLine()
  vi.advanceTimersByTime(2000)
  const done = { ...chains.drawing.connectionLine }
  expect(done).toMatchObject({ visible: true, showEndDot: true, endX: 2020, endY: 120 })
  chains.animateConnectionLine()
  expect(chains.drawing.connectionLine).toEqual(done)
  chains.resetConnectionLine()
  chains.animateConnectionLine()
  expect(chains.drawing.connectionLine).toMatchObject({ showEndDot: false, endX: -10 })
})

it('cuts a curve exactly', () => {
  const line = [0, 1, 2, 3].map((x) => ({ x, y: 2 * x })) as [P, P, P, P]
  expect(curvePart(...line, 0.5).at(-1)).toEqual({ x: 1.5, y: 3 })
  expect(curvePart(...line, 1)).toEqual(line)
})
type P = { x: number; y: number }
