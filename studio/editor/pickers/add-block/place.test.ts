import { expect, test } from 'vitest'
import type { DrawnBlock } from '../../canvas/scene'
import type { PinEnd } from '../../model/records'
import { insetOf, PICKER } from './place'

const from = { x: 1000, y: 1000, shape: { width: 200, height: 150 } } as DrawnBlock

test.each([
  ['right of it', 'out', { x: 1300, y: 1100 }],
  ['right of it, though the wire ends over the block', 'out', { x: 1150, y: 1200 }],
  ['left of it', 'in', { x: 900, y: 1100 }],
  ['far away', 'out', { x: 2000, y: 1100 }],
  ['below it', 'out', { x: 1300, y: 1400 }],
  ['right of it, without a pin', null, { x: 1340, y: 1090 }],
  ['left of it, without a pin', null, { x: 900, y: 1090 }],
] as const)('the picker covers no part of the block that it was opened from: %s', (_, method, at) => {
  for (const scale of [1, 1.6]) {
    const inset = insetOf({ end: method && ({ method } as PinEnd), at }, from, scale)
    const [left, top] = [at.x - inset.x * scale, at.y - inset.y * scale]
    const isBeside = left >= 1200 || left + PICKER.width * scale <= 1000
    expect(isBeside || top >= 1150).toBe(true)
  }
})
