// @vitest-environment happy-dom
import { createLifetime } from '#core/events/lifetime'
import { afterEach, expect, test, vi } from 'vitest'
import { createScriptedBridge, refusals } from '../../../tests/support/scripted-bridge'
import { createSetup } from './setup'
import { createThread } from './thread'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const MODEL = { value: 'gpt-6', name: 'GPT-6', more: false }

test('an engine that was chosen has its models once it has told them', async () => {
  vi.useFakeTimers()
  const lifetime = createLifetime()
  const setup = createSetup({ cluster: 'a.example', thread: createThread(), lifetime })
  const codex = { ...setup.choice.value, id: 'codex', name: 'ChatGPT' }
  const answers = {
    assistantStatus: { state: 'ready' as const, off: false, autoStart: false, engines: [], engine: codex },
    assistantSetEngine: { ok: true as const, engines: [], engine: codex },
  }
  const { bridge } = createScriptedBridge({ refusals, script: { answers } })
  vi.stubGlobal('kelmDesktop', bridge)
  await setup.refresh()
  await setup.pick('engine', 'codex')
  // The first recheck comes 2500 ms after the pick and still finds an unsettled engine, so `take`
  // books another one for 5000 ms.
  await vi.advanceTimersByTimeAsync(3000)
  // Replaced between two rechecks, without a new `refresh` or `pick`. The recheck at 5000 ms falls
  // within the 6000 ms that have passed by the end, and it has to bring the models by itself. Its
  // engine is settled, so no further recheck is booked.
  answers.assistantStatus.engine = { ...codex, settled: true, models: [MODEL] }
  await vi.advanceTimersByTimeAsync(3000)
  expect(setup.choice.value.models).toEqual([MODEL])
  lifetime.dispose()
})
