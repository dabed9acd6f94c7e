import { expect, test } from 'vitest'
import { block } from '../ground/test-blocks'
import { createBlockNames } from './block-names'
import { paintFrameTitles } from './frame-titles'
import type { Brush } from './paint'
import { paintBlocks } from './paint-blocks'
import type { DrawnBlock } from './scene'

const ZOOM = 0.4
const shape = { fromAfar: { name: 'Log', size: 15 }, settings: [], in: [], out: [], width: 400, height: 300 }
const drawn = (type: string, is_removed: boolean) =>
  ({ x: 0, y: 0, shape, record: block('a', { type, name: 'Orders', is_removed }) }) as unknown as DrawnBlock

/** The opacity of everything that the brush fills. */
function strengths(paint: (brush: Brush) => void): number[] {
  const used = new Set<number>()
  const state = { globalAlpha: 1, measureText: () => ({ width: 20 }) }
  const note = () => void used.add(state.globalAlpha)
  const brush = new Proxy(state, { get: (own, name) => (name in own ? own[name as keyof typeof own] : note) })
  paint(brush as unknown as Brush)
  return [...used]
}

test.each<[string, (brush: Brush, is_removed: boolean) => void]>([
  ['block', (brush, is_removed) => paintBlocks(brush, [drawn('x', is_removed)], ZOOM, {})],
  ['frame', (brush, is_removed) => paintBlocks(brush, [drawn('group', is_removed)], ZOOM, {})],
  [
    'name',
    (brush, is_removed) => {
      const names = createBlockNames()
      names.place(brush, [drawn('x', is_removed)], ZOOM)
      names.paint(brush, ZOOM, {})
    },
  ],
  [
    'title of a frame',
    (brush, is_removed) => paintFrameTitles(brush, [drawn('group', is_removed)], ZOOM, {}, '#262626'),
  ],
])('from afar too, the %s of what was removed is faint until that is saved', (_, paint) => {
  expect([false, true].map((is_removed) => Math.min(...strengths((brush) => paint(brush, is_removed))))).toEqual([
    1, 0.3,
  ])
})
