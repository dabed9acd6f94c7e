import type { EngineChoice, EngineState, SetupState, VersionReason } from '#libs/assistant/engines'
import { assistantSetEngine, assistantSetup, assistantStatus } from '#core/window/desktop'
import type { Lifetime } from '#core/events/lifetime'
import { readPreference, writePreference } from '#core/window/preferences'
import { shallowRef } from 'vue'
import type { Thread } from './thread'

/** An engine tells its models a moment after it was found. */
const RECHECK_MS = 2500
const RECHECKS = 4

const UNKNOWN: EngineChoice = {
  id: 'claude',
  name: 'Claude',
  model: '',
  effort: null,
  settled: false,
  models: [],
  efforts: [],
  recommended: null,
}

/** Whether the Assistant can be used here, and on which engine it runs. */
export function createSetup({
  cluster,
  thread,
  lifetime,
}: {
  cluster: string
  thread: Thread
  lifetime: Pick<Lifetime, 'after'>
}) {
  const key = `assistant_setup:${cluster}`
  /** Who was ready before begins without a screen that says "checking". */
  const state = shallowRef<SetupState | 'checking' | 'unavailable'>(
    readPreference(key) === 'ready' ? 'ready' : 'checking',
  )
  /** Why the engine has to be updated. */
  const reason = shallowRef<VersionReason>('old')
  const choice = shallowRef(UNKNOWN)
  const engines = shallowRef<readonly EngineState[]>([])
  /** Plans start without a question on this cluster. */
  const startsAlone = shallowRef(false)
  let stopRecheck = () => {}

  /** Takes what the host process says, and asks again while the engine hasn't told its models. */
  function take(engine: EngineChoice, rechecks = RECHECKS): void {
    choice.value = engine
    stopRecheck()
    if (engine.settled || state.value !== 'ready' || !rechecks) return
    stopRecheck = lifetime.after(RECHECK_MS, async () => {
      const { engine: now } = await assistantStatus(cluster)
      if (now && choice.value === engine) take(now, rechecks - 1)
    })
  }

  return {
    state: state as Readonly<typeof state>,
    reason: reason as Readonly<typeof reason>,
    choice: choice as Readonly<typeof choice>,
    engines: engines as Readonly<typeof engines>,
    startsAlone,

    async refresh(): Promise<void> {
      if (state.value !== 'ready') state.value = 'checking'
      const status = await assistantStatus(cluster)
      state.value = status.off ? 'unavailable' : status.state
      reason.value = status.reason === 'refused' ? 'refused' : 'old'
      writePreference(key, state.value === 'ready' ? 'ready' : null)
      engines.value = Array.isArray(status.engines) ? status.engines : []
      startsAlone.value = status.autoStart === true
      if (status.engine) take(status.engine)
    },
    /** After an answer on a card, which may have said "don't ask again". */
    async readPermission(): Promise<void> {
      const { state: found, autoStart } = await assistantStatus(cluster)
      if (found !== 'unavailable') startsAlone.value = autoStart === true
    },

    /** Answers whether the host process took the choice. A refusal, too, brings what holds now. */
    async pick(kind: 'engine' | 'model' | 'effort', value: string): Promise<boolean> {
      const of = (wanted: typeof kind) => (wanted === kind ? value : '')
      const talk = thread.talk.value
      const answer = await assistantSetEngine(cluster, talk.id ?? '', of('model'), of('effort'), of('engine'))
      if (answer.engine) take(answer.engine)
      if (answer.engines) engines.value = answer.engines
      if (!answer.ok) return false
      // The names of the new choice stand until the engine tells its own.
      talk.transcript.engine = null
      thread.changed()
      return true
    },
    /** The host process asks in a box of its own. */
    ask: (action: 'install' | 'sign-in', engine: string): void => void assistantSetup(cluster, action, engine),
  }
}

export type Setup = ReturnType<typeof createSetup>
