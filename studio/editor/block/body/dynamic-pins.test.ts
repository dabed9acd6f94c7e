import { NoAnswerError } from '#core/cluster/cluster-rest'
import { expect, test, vi } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import type { ActionRecord } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { updateDynamicPins } from './dynamic-pins'

const dynamic = block('a', {
  type: 'value_default_dynamic',
  value: 'order:{id:number}',
  custom_pins: [{ id: 'dynamic-sku', type: 'value', state: 'sku' }],
})

let asked = 0
function lostOnce(): unknown {
  if (!asked++) throw new NoAnswerError()
  return { pins: [{ id: 'id', type: 'number' }] }
}

test.each<[string, () => unknown, string, string]>([
  ['follow from the key', () => ({ pins: [{ id: 'id', type: 'number' }] }), 'order:{id:number}', 'dynamic-id'],
  ['come though an answer was lost', lostOnce, 'order:{id:number}', 'dynamic-id'],
  ['stay when the key could not be read', () => Promise.reject(new Error('down')), 'order:{id:number}', 'dynamic-sku'],
  ['are not those of an older key', () => ({ pins: [] }), 'newer', 'dynamic-sku'],
])('pins %s', async (_, answer, typedMeanwhile, pin) => {
  const blocks = createBlocks()
  blocks.put([dynamic])
  const updateActionWithData = vi.fn((changed: ActionRecord) => (blocks.put([changed]), true))
  const step = { description: 'Changed text' }
  await updateDynamicPins('a', step, {
    blocks,
    cluster: { request: async () => (blocks.put([{ ...dynamic, value: typedMeanwhile }]), answer()) } as never,
    notify: () => {},
    drafts: { updateActionWithData },
  })
  expect(blocks.records.get('a')!.custom_pins!.map(({ id }) => id)).toEqual([pin])
})
