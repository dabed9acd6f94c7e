import { expect, test, vi } from 'vitest'
import type { Controls } from '../../block/controls'
import { createBlocks } from '../../ground/blocks'
import { block } from '../../ground/test-blocks'
import { createBlockTools } from './block-tools'

test.each([
  ['agrees', async () => ({ updated: 1 }), false, 0],
  ['does not store it', async () => ({ updated: 0 }), true, 1],
  ['refuses', () => Promise.reject(new Error('FORBIDDEN')), true, 1],
])('a removed block comes back only when the cluster %s', async (_, request, isRemoved, notices) => {
  const blocks = createBlocks()
  blocks.put([block('a', { is_removed: true })])
  const notify = vi.fn()
  const controls: Pick<Controls, 'commands'> = { commands: {} }
  createBlockTools({
    blocks,
    notify,
    cluster: { request } as never,
    mayEdit: () => true,
    types: { types: {} },
    drafts: { updateActionWithData: (changed) => (blocks.put([changed]), true) },
    controls,
    tools: { finder: { goToFunction: vi.fn() } },
  })
  await controls.commands.undoRemoveItem!(blocks.records.get('a')!)
  expect([blocks.records.get('a')!.is_removed ?? false, notify.mock.calls.length]).toEqual([isRemoved, notices])
})
