import { expect, test } from 'vitest'
import { fitScale, normalizeTarget, resolveZoom } from './target'

test.each([
  [undefined, 'all', []],
  ['g1', 'guids', ['g1']],
  [['g1', '', 3], 'guids', ['g1']],
  [{ guids: [], guid: 'g2' }, 'guids', ['g2']],
  [{ guids: [1] }, 'guids', []],
  [{ flow: 'f' }, 'flow', []],
  [5, 'all', []],
])('the target %j means %s %j', (target, kind, guids) => {
  expect(normalizeTarget(target)).toMatchObject({ kind, guids })
})

test.each([
  [{}, 0.8],
  [{ maxScale: 0.6 }, 0.6],
  [{ padding: 0.4 }, 0.2],
  [{ padding: 0.5 }, 0.05],
])('a box fits with %j at %d', (options, scale) => {
  const box = { left: 100, top: 0, right: 1100, bottom: 500 }
  expect(fitScale(box, { width: 1000, height: 800 }, options)).toBeCloseTo(scale)
})

test.each([
  [{ scale: '0.5' }, { scale: 0.5, origin: { x: 500, y: 401 } }],
  [
    { scale: 2, origin: { X: 1, Y: 2 } },
    { scale: 1, origin: { x: 1, y: 2 } },
  ],
  [{ scale: 'x' }, null],
  [3, null],
])('the zoom %j is %j', (payload, zoom) => {
  expect(resolveZoom(payload, { width: 1000, height: 801 })).toEqual(zoom)
})
