// @vitest-environment happy-dom
import { createLifetime } from '#core/events/lifetime'
import type { EngineChoice } from '#libs/assistant/engines'
import { afterEach, expect, test, vi } from 'vitest'
import { createScriptedBridge, refusals } from '../../../tests/support/scripted-bridge'
import { createSetup } from './setup'
import { createThread } from './thread'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const CODEX: EngineChoice = {
  id: 'codex',
  name: 'ChatGPT',
  model: '',
  effort: null,
  settled: false,
  models: [],
  efforts: [],
  recommended: null,
}
const MODEL = { value: 'gpt-6', name: 'GPT-6', more: false }

test('an engine that was chosen has its models once it has told them', async () => {
  vi.useFakeTimers()
  const answers = {
    assistantStatus: { state: 'ready' as const, off: false, autoStart: false, engines: [], engine: CODEX },
    assistantSetEngine: { ok: true as const, engines: [], engine: CODEX },
  }
  const { bridge } = createScriptedBridge({ refusals, script: { answers } })
  vi.stubGlobal('kelmDesktop', bridge)
  const lifetime = createLifetime()
  const setup = createSetup({ cluster: 'a.example', thread: createThread(), lifetime })
  await setup.refresh()
  await setup.pick('engine', 'codex')
  await vi.advanceTimersByTimeAsync(3000)
  answers.assistantStatus.engine = { ...CODEX, settled: true, models: [MODEL] }
  await vi.advanceTimersByTimeAsync(3000)
  expect(setup.choice.value.models).toEqual([MODEL])
  lifetime.dispose()
})
