// @vitest-environment happy-dom
import { createLifetime } from '#core/events/lifetime'
import { Auth } from '#core/session/auth'
import { afterEach, expect, test, vi } from 'vitest'
import { computed } from 'vue'
import { createScriptedBridge, refusals } from '../../../tests/support/scripted-bridge'
import type { Lane } from '../transcript/items'
import { createLanes } from './lanes'
import { createThread } from './thread'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const lane = (id: string, drafts: string[]) =>
  ({ id, result: { changed: drafts.map((guid) => ({ guid })) }, published: [] as string[] }) as unknown as Lane

test.each([
  { published: 0, mayPublish: false, note: 'Nothing was published. Your account may not publish blueprints.' },
  { published: 1, mayPublish: true, note: '1 published, 1 not. Open a helper to see why.' },
])('what "Publish all" left is told until the next try, or until it is published: $note', async (given) => {
  vi.useFakeTimers()
  vi.spyOn(Auth, 'hasAccessTo').mockReturnValue(given.mayPublish)
  const answers = { assistantPublishLanes: { ok: true as const, published: given.published, failed: 1 } }
  const { bridge, script } = createScriptedBridge({ refusals, script: { answers } })
  vi.stubGlobal('kelmDesktop', bridge)
  const lifetime = createLifetime()
  const conversations = { open: vi.fn(), title: computed(() => '') }
  const lanes = createLanes({ cluster: 'a.example', thread: createThread(), conversations, lifetime })
  const shown = [lane('one', []), lane('two', ['orders'])]
  const note = () => lanes.noteOn({ lanes: shown })

  await lanes.publish(['one', 'two'])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(note()).toBe(given.note)
  script.manners.assistantPublishLanes = 2000
  const again = lanes.publish(['one', 'two'])
  expect(note()).toBe('')
  await vi.advanceTimersByTimeAsync(2000)
  await again
  expect(note()).toBe(given.note)
  shown[1]!.published.push('orders')
  expect(note()).toBe('')
  lifetime.dispose()
})
