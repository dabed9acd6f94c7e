import { expect, test, vi } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createSelection } from '../../ground/selection'
import { block, wire } from '../../ground/test-blocks'
import { createAddByKey } from './add-by-key'

const blocks = createBlocks()
blocks.put([
  block('text', { position: [0, 0], out_pins: [wire('mail', 'value', 'to')] }),
  block('mail', { position: [100, 400], in_pins: [{ ...wire('text', 'value', 'to') }] }),
  block('below', { position: [120, 700] }),
])
const width = 200

test.each([
  ['nothing: in the middle of the view, below what stands there', [], null, { x: 800, y: 350 }],
  ['a block: to the right of it, below what stands there', ['mail'], 'mail', { x: 740, y: 350 }],
  ['a value: behind the block that uses it', ['text'], 'mail', { x: 740, y: 350 }],
])('after %s', (_, selected, after, at) => {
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
      stage: { size: { width: 1600, height: 400, ratio: 1 } },
    },
  })()
  const end = after && expect.objectContaining({ action: blocks.records.get(after), pin: flow, method: 'out' })
  expect(requestFlow).toHaveBeenCalledWith(end, at, ...(after ? [0, after] : []))
})
