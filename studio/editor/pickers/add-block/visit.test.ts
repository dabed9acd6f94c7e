// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createCamera } from '../../canvas/camera'
import { createVisit } from './visit'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each([
  ['a picker near the lower edge moves the view, and closed gives it back', { x: 500, y: 700 }, false, 230, 0],
  ['a picker stands above the bar of a draft', { x: 500, y: 700 }, false, 276, 0, 'bp-draft-bar'],
  ['a block that hangs over the edge is brought into view', { x: 500, y: 900 }, true, 430, 140],
  ['what fits moves nothing', { x: 500, y: 300 }, true, 0, 0],
])('%s', (_, at, hasBlock, there, back, bar = '') => {
  document.body.className = bar
  const camera = createCamera()
  camera.show({ x: 0, y: 0 }, { x: 0, y: 0 })
  const { arrive, comeBack, leave } = createVisit(
    { camera, stage: { size: { width: 1600, height: 900, ratio: 1 } } as never },
    at,
    { x: 240, y: 150 },
    1,
  )
  arrive()
  vi.runAllTimers()
  const seen = 0 - camera.view.y
  leave(hasBlock)
  vi.runAllTimers()
  arrive()
  vi.runAllTimers()
  const left = 0 - camera.view.y
  comeBack()
  vi.runAllTimers()
  expect([seen, left, 0 - camera.view.y].map(Math.round)).toEqual([there, back, there])
})
