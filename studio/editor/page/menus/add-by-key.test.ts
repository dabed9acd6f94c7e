import { expect, test, vi } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createSelection } from '../../ground/selection'
import { block, wire } from '../../ground/test-blocks'
import type { Point } from '../../model/wire-path'
import { createAddByKey } from './add-by-key'

const blocks = createBlocks()
blocks.put([
  block('text', { position: [0, 0], out_pins: [wire('mail', 'value', 'to')] }),
  block('mail', { position: [100, 400], in_pins: [{ ...wire('text', 'value', 'to') }] }),
  block('below', { position: [120, 700] }),
])
const width = 200

const middle = { x: 800, y: 350 }
const beside = { x: 740, y: 350 }
test.each<[string, selected: string[], after: string | null, pressed: Point | null, at: Point]>([
  ['nothing: in the middle of the view, below what stands there', [], null, null, middle],
  ['a click: where that was', [], null, { x: 1500, y: 30 }, { x: 1500, y: 30 }],
  ['a click that is out of view by now: in the middle', [], null, { x: 1700, y: 30 }, middle],
  ['a block: to the right of it, below what stands there', ['mail'], 'mail', { x: 410, y: 110 }, beside],
  ['a value: behind the block that uses it', ['text'], 'mail', null, beside],
])('after %s', (_, selected, after, pressed, at) => {
  const selection = createSelection()
  selection.select(selected)
  const requestFlow = vi.fn()
  const flow = { id: 'flow', type: 'flow', connected: null }
  createAddByKey({
    blocks,
    selection,
    popups: { addBlock: { requestFlow } },
    state: { grid_size: 10 } as never,
    shapes: { of: (guid: string) => ({ width, out: guid === 'text' ? [] : [flow] }) } as never,
    canvas: {
      camera: { toCanvas: (point) => point },
      scene: { blocksIn: ({ top }) => (top < 220 ? [{ y: 120, shape: { height: 100 }, record: {} }] : []) as never },
      pointer: { pressed },
      stage: {
        size: { width: 1600, height: 400, ratio: 1 },
        seenBox: () => ({ left: 0, top: 0, right: 1600, bottom: 400 }),
      },
    },
  })()
  const end = after && expect.objectContaining({ action: blocks.records.get(after), pin: flow, method: 'out' })
  expect(requestFlow).toHaveBeenCalledWith(end, at, ...(after ? [0, after] : []))
})
