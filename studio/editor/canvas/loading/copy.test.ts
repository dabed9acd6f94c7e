// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import { computed } from 'vue'
import { createCopies } from './copy'
import { getCachedFlow } from './flow-cache'

test('the copy of an opening that finds its quiet moment late does not replace that of a save', async () => {
  const moment = { timeRemaining: () => 50, didTimeout: false }
  const moments: IdleRequestCallback[] = []
  vi.stubGlobal('requestIdleCallback', (run: IdleRequestCallback) => moments.push(run))
  const newCopies = () => createCopies({ host: 'a.example', isReadOnly: computed(() => false), types: {} as never })
  const blueprint = { _meta: { guid: 'b1', updated: 1 }, title: 'Orders', tags: [] } as never
  const kept = ['as opened', 'as saved'].map((label) => newCopies().keep(blueprint, [{ label }]))
  vi.stubGlobal('requestIdleCallback', (run: IdleRequestCallback) => queueMicrotask(() => run(moment)))
  for (const run of moments.toReversed()) {
    run(moment)
    await vi.waitFor(async () => expect(await getCachedFlow('a.example', 'b1')).not.toBeNull())
  }
  await Promise.all(kept)
  expect((await getCachedFlow('a.example', 'b1'))?.actions).toMatchObject([{ label: 'as saved' }])
})

test('a window that closes before its quiet moment leaves a copy all the same', async () => {
  vi.stubGlobal('requestIdleCallback', () => 0)
  const copies = createCopies({ host: 'b.example', isReadOnly: computed(() => false), types: {} as never })
  void copies.keep({ _meta: { guid: 'b1', updated: 1 }, title: 'Orders', tags: [] } as never, [{ label: 'as opened' }])
  window.dispatchEvent(new Event('beforeunload'))
  await vi.waitFor(async () => expect((await getCachedFlow('b.example', 'b1'))?.title).toBe('Orders'))
})
