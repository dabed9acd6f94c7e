import { isNoAnswer } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { shallowReactive } from 'vue'
import type { Drafts } from '../edits/drafts/drafts'
import type { Foundation } from '../ground/foundation'
import type { ActionRecord } from '../model/records'
import type { Performance } from './performance/performance'
import type { RunSettings } from './settings/run-settings'
import { readResult, type RunPath } from './values/run-records'

export interface RunOptions extends Pick<Foundation, 'cluster' | 'state' | 'notify'> {
  drafts: Pick<Drafts, 'drain'>
  runSettings: Pick<RunSettings, 'settings' | 'checkSimulating' | 'runRequest'>
  performance: Pick<Performance, 'forgetTimes' | 'loadPerformanceBaselines'>
  /** Shows the results on the canvas. */
  draw(paths: readonly RunPath[]): void
  clear(): void
  /** The time in milliseconds. */
  clock(): number
}

const SIMULATING = 'blueprints/simulating'
const UNSENT = 'your last changes have not reached the cluster yet. Try again when it is connected.'
const NO_START = 'Press play on the block that the run should start from.'

/** Explanations for refused live runs, by the cluster's code. */
const LIVE_FAILURES: Readonly<Record<string, string>> = {
  START_BLOCK_NOT_FOUND: 'the start block is not saved yet. A live run takes all blocks as they were saved last.',
}
const LIVE_UNANSWERED =
  'the cluster did not answer. It may still be at work, so look at what it did before you run again.'

const log = new Logger('BlueprintView')

/** Starts and ends runs. Only the newest one is shown, and answers to older ones are ignored. */
export function createRun(options: RunOptions) {
  const { cluster, state, notify, drafts, runSettings, performance, draw, clear, clock } = options
  const run = shallowReactive({
    /** Whether a run is shown or still running. */
    issimulating: false,
    /** Whether the run's answer has come. */
    simulateRunning: false,
    /** Whether the cluster works with real data and can't be stopped. */
    isBeyondRecall: false,
    /** The duration of the run, in milliseconds. */
    simulationtime: 0,
    simulatingSessionId: '',
    /** The run's effects outside of the canvas, in the cluster's words. */
    simulationSideEffectsNote: null as string | null,
    simulationError: null as unknown,
  })
  let newest = 0

  function fail(error: unknown, replay: boolean): void {
    log.error('Simulation failed', messageOf(error))
    Object.assign(run, { issimulating: false, simulateRunning: false, simulatingSessionId: '', simulationError: error })
    // Values of an earlier run are removed too: the bar is gone, and with it the button that could do so.
    clear()
    // A failed replay is reported by the panel that asked for it.
    if (!replay) notify({ text: failureText(error), tone: 'red' })
  }

  /** Lets the cluster drop the values of a run, which it keeps until then. */
  function forget(session: string): void {
    if (!session) return
    cluster
      .request('DELETE', `${SIMULATING}/data/${encodeURIComponent(session)}`)
      .catch((error: unknown) => log.warn('Could not end a simulation:', messageOf(error)))
  }

  /** Runs the blueprint. Answers null if the run failed or is no longer wanted. */
  async function simulate(body: object, path = SIMULATING, replay = false) {
    const number = ++newest
    const isLive = !replay && runSettings.settings.simType === 'production'
    Object.assign(run, { issimulating: true, simulateRunning: false, isBeyondRecall: false })
    Object.assign(run, { simulationSideEffectsNote: null, simulationError: null })
    performance.forgetTimes()
    try {
      if (!(await drafts.drain())) throw new Error(UNSENT)
      // Sending the last edits may take long without a connection. A run that was stopped meanwhile must not start.
      if (number !== newest) return null
      const began = clock()
      run.isBeyondRecall = isLive
      const result = readResult(await cluster.request('POST', isLive ? 'blueprints/production' : path, { body }))
      if (number !== newest) {
        for (const session of new Set(result.paths.map((one) => one.session))) forget(session)
        return null
      }
      draw(result.paths)
      const time = result.paths.findLast((one) => one.time)?.time
      run.simulatingSessionId = result.paths.at(-1)?.session ?? ''
      run.simulationSideEffectsNote = result.note
      run.simulationtime = time ? Math.round(time * 1000) / 1000 : clock() - began
      run.simulateRunning = true
      return result
    } catch (error) {
      const words = isLive && (isNoAnswer(error) ? LIVE_UNANSWERED : LIVE_FAILURES[messageOf(error)])
      if (number === newest) fail(words ? new Error(words) : error, replay)
      return null
    } finally {
      if (number === newest) run.isBeyondRecall = false
    }
  }

  async function startSimulating(): Promise<void> {
    const start = runSettings.checkSimulating()
    if (!start) return
    void performance.loadPerformanceBaselines()
    await simulate(runSettings.runRequest(start))
  }

  /** Stops a run. If it has no answer or session yet, there is nothing to end on the cluster. */
  function stopSimulating(): void {
    if (!run.issimulating || run.isBeyondRecall) return
    newest++
    forget(run.simulatingSessionId)
    Object.assign(run, { issimulating: false, simulateRunning: false, simulatingSessionId: '' })
    clear()
  }

  /** The block from which runs start. If there is none, the operator is told: a replay can be shown without one. */
  function startBlock(): ActionRecord | undefined {
    const start = runSettings.checkSimulating()
    if (!start) notify({ text: NO_START, tone: 'yellow' })
    return start
  }

  return {
    run,
    simulate,
    startBlock,
    startSimulating,
    stopSimulating,

    restartSimulating(): void {
      if (!startBlock()) return
      stopSimulating()
      if (!run.issimulating) void startSimulating()
    },

    /** Runs an earlier request again. Answers its effects outside of the canvas. */
    async replayTrafficEvent(id: string): Promise<string | null> {
      stopSimulating()
      void performance.loadPerformanceBaselines()
      const guid = state.blueprint?._meta.guid ?? ''
      const path = `blueprintactions/replay-events/${encodeURIComponent(guid)}/${encodeURIComponent(id)}/replay`
      if (!(await simulate({}, path, true))) throw run.simulationError ?? new Error('Replay failed')
      return run.simulationSideEffectsNote
    },

    /** Shows the run of another window, which this one follows into its blueprint. */
    join: (session: string): void =>
      void Object.assign(run, { issimulating: true, simulateRunning: true, simulatingSessionId: session }),
  }
}

export type Run = ReturnType<typeof createRun>

function failureText(error: unknown): string {
  const reason = isNoAnswer(error) ? 'the cluster did not answer' : messageOf(error)
  return `The run failed: ${reason}`
}
