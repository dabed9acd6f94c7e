// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import { computed } from 'vue'
import { createCopies } from './copy'
import { getCachedFlow } from './flow-cache'

test('the copy of an opening that finds its quiet moment late does not replace that of a save', async () => {
  const moments: IdleRequestCallback[] = []
  vi.stubGlobal('requestIdleCallback', (run: IdleRequestCallback) => moments.push(run))
  const copies = createCopies({ host: 'a.example', isReadOnly: computed(() => false), types: {} as never })
  const blueprint = { _meta: { guid: 'b1', updated: 1 }, title: 'Orders', tags: [] } as never
  const kept = ['as opened', 'as saved'].map((label) => copies.keep(blueprint, [{ label }]))
  for (const run of moments.toReversed()) {
    run({ timeRemaining: () => 50, didTimeout: false })
    await vi.waitFor(async () => expect(await getCachedFlow('a.example', 'b1')).not.toBeNull())
  }
  await Promise.all(kept)
  expect((await getCachedFlow('a.example', 'b1'))?.actions).toMatchObject([{ label: 'as saved' }])
})
