import { expect, test, vi } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createLifetime } from '#core/events/lifetime'
import { block } from '../../ground/test-blocks'
import { createWarnOfCallers } from './warn-of-callers'

function ground(callers: readonly string[]) {
  const [notify, emit, blocks] = [vi.fn(), vi.fn(), createBlocks()]
  const rows = callers.map((blueprint_guid, at) => ({ ...block(`caller${at}`), blueprint_guid }))
  const warn = createWarnOfCallers({
    blocks,
    notify,
    hub: { emit } as never,
    lifetime: createLifetime(),
    cluster: { request: async () => rows } as never,
    state: { blueprint: { _meta: { guid: 'own' } } } as never,
  })
  return { blocks, emit, notify, warn }
}

test.each([
  [
    'a public function that others call',
    true,
    ['one', 'one', 'two'],
    ['The removed function “pay” is in use', 'by 3 blocks in 2 other blueprints. Undo brings it back.'],
  ],
  ['one that nobody calls', true, [], undefined],
  ['a private one', false, ['one'], undefined],
])('after %s was removed the operator hears who still calls it', async (_, is_public, callers, said) => {
  const { notify, warn } = ground(callers)
  await warn([block('a', { is_public, event: 'pay' })])
  expect(notify.mock.lastCall?.map(({ title, text }) => [title, text])[0]).toEqual(said)
})

test('nothing speaks of a function that is back', async () => {
  const { blocks, emit, notify, warn } = ground(['one'])
  const standing = block('a', { is_public: true })
  blocks.put([{ ...standing, is_removed: true }])
  await warn([standing])
  expect(emit).not.toHaveBeenCalled()
  blocks.put([standing])
  expect(emit).toHaveBeenCalledWith('notifications:close', { id: notify.mock.lastCall![0].id })

  const answer = warn([standing])
  blocks.put([{ ...standing }])
  await answer
  expect(notify).toHaveBeenCalledOnce()
})
