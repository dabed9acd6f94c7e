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

// One publish fails in each row. The first two differ in the count and in the account's right,
// which picks the second sentence; in the third the doubt comes before both.
test.each([
  { published: 0, mayPublish: false, note: 'Nothing was published. Your account may not publish blueprints.' },
  { published: 1, mayPublish: true, note: '1 published, 1 not. Open a helper to see why.' },
  {
    published: 0,
    mayPublish: true,
    isInDoubt: true,
    note: 'A publish broke off. Look at the draft before you publish it again.',
  },
])('what was not published is told for some seconds, until the next try: $note', async (given) => {
  // Has to come before the publish, so that the note's timer of 8000 ms is a fake one.
  vi.useFakeTimers()
  vi.spyOn(Auth, 'hasAccessTo').mockReturnValue(given.mayPublish)
  const { published, isInDoubt } = given
  const answers = { assistantPublishLanes: { ok: true as const, published, failed: 1, isInDoubt } }
  const { bridge, script } = createScriptedBridge({ refusals, script: { answers } })
  vi.stubGlobal('kelmDesktop', bridge)
  const lifetime = createLifetime()
  const conversations = { open: vi.fn(), title: computed(() => '') }
  const lanes = createLanes({ cluster: 'a.example', thread: createThread(), conversations, lifetime })
  // The note is shown only for a list that contains one of the published helpers, here `one`.
  const note = () => lanes.noteOn({ lanes: [{ id: 'one' } as Lane] })

  await lanes.publish(['one'])
  expect(note()).toBe(given.note)
  // A second short of the note's end, so its disappearance below is due to the new publish and not
  // to the timer.
  await vi.advanceTimersByTimeAsync(7000)
  script.manners.assistantPublishLanes = 2000
  const again = lanes.publish(['one'])
  expect(note()).toBe('')
  // The first note would have run out during this wait. Its timer was called off, so the second
  // note stands for its full time from here.
  await vi.advanceTimersByTimeAsync(2000)
  await again
  expect(note()).toBe(given.note)
  await vi.advanceTimersByTimeAsync(8000)
  expect(note()).toBe('')
  lifetime.dispose()
})
