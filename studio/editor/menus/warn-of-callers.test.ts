/*
 * Checks when a removal brings a message and what it counts, against a cluster that answers any
 * search with the same rows.
 */
import { expect, test, vi } from 'vitest'
import { block } from '../test-blocks'
import { createWarnOfCallers } from './warn-of-callers'

test.each([
  [
    'a public function that others call',
    true,
    ['one', 'one', 'two'],
    'by 3 blocks in 2 other blueprints. Undo brings it back.',
  ],
  ['one that nobody calls', true, [], undefined],
  ['a private one', false, ['one'], undefined],
])('after %s was removed the operator hears who still calls it', async (_, is_public, callers, text) => {
  const notify = vi.fn()
  const rows = callers.map((blueprint_guid, at) => ({ ...block(`caller${at}`), blueprint_guid }))
  const warn = createWarnOfCallers({
    ...{ notify, cluster: { request: async () => rows } as never },
    state: { blueprint: { _meta: { guid: 'own' } } } as never,
  })
  await warn([block('a', { is_public })])
  // Without a call lastCall is undefined, which is what the silent cases expect. The private
  // function has a caller, so its silence comes from is_public alone.
  expect(notify.mock.lastCall?.[0].text).toBe(text)
})
