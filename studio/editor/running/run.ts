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
  /** Puts what came out on the canvas. */
  draw(paths: readonly RunPath[]): void
  clear(): void
  /** In milliseconds. */
  clock(): number
}

const SIMULATING = 'blueprints/simulating'
const UNSENT = 'your last changes have not reached the cluster yet. Try again when it is connected.'
const NO_START = 'Press play on the block that the run should start from.'

/** By what the cluster calls it. */
const LIVE_FAILURES: Readonly<Record<string, string>> = {
  START_BLOCK_NOT_FOUND: 'the start block is not saved yet. A live run takes all blocks as they were saved last.',
}
const LIVE_UNANSWERED =
  'the cluster did not answer. It may still be at work, so look at what it did before you run again.'

const log = new Logger('BlueprintView')

/** Starts runs and ends them. What the newest one brings is shown; an answer to an older one is let go. */
export function createRun(options: RunOptions) {
  const { cluster, state, notify, drafts, runSettings, performance, draw, clear, clock } = options
  const run = shallowReactive({
    /** A run is shown, or on its way. */
    issimulating: false,
    /** Its answer is here. */
    simulateRunning: false,
    /** The cluster is at work with real data, and nothing can call it back. */
    isBeyondRecall: false,
    /** In milliseconds. */
    simulationtime: 0,
    simulatingSessionId: '',
    /** What it did beyond the canvas, in the cluster's words. */
    simulationSideEffectsNote: null as string | null,
    simulationError: null as unknown,
  })
  let newest = 0

  function fail(error: unknown, replay: boolean): void {
    log.error('Simulation failed', messageOf(error))
    Object.assign(run, { issimulating: false, simulateRunning: false, simulatingSessionId: '', simulationError: error })
    // With its bar gone, nothing could take an earlier run's values off the canvas.
    clear()
    // A failed replay is reported by the panel that asked for it.
    if (!replay) notify({ text: failureText(error), tone: 'red' })
  }

  /** The cluster keeps the values of a run until nobody wants them any more. */
  function forget(session: string): void {
    if (!session) return
    cluster
      .request('DELETE', `${SIMULATING}/data/${encodeURIComponent(session)}`)
      .catch((error: unknown) => log.warn('Could not end a simulation:', messageOf(error)))
  }

  /** Null: it failed, or it is no longer wanted. */
  async function simulate(body: object, path = SIMULATING, replay = false) {
    const number = ++newest
    const isLive = !replay && runSettings.settings.simType === 'production'
    Object.assign(run, { issimulating: true, simulateRunning: false, isBeyondRecall: false })
    Object.assign(run, { simulationSideEffectsNote: null, simulationError: null })
    performance.forgetTimes()
    try {
      if (!(await drafts.drain())) throw new Error(UNSENT)
      // Sending the last edits may wait long for a connection: a run that was stopped meanwhile must not start.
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

  /** Also one that never got an answer, or no session: then there is nothing to end on the cluster. */
  function stopSimulating(): void {
    if (!run.issimulating || run.isBeyondRecall) return
    newest++
    forget(run.simulatingSessionId)
    Object.assign(run, { issimulating: false, simulateRunning: false, simulatingSessionId: '' })
    clear()
  }

  /** A replay needs none, so there may be none while a run is shown: the operator hears of it. */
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

    /** Runs a request again that came in before. Answers what it changed. */
    async replayTrafficEvent(id: string): Promise<string | null> {
      stopSimulating()
      void performance.loadPerformanceBaselines()
      const guid = state.blueprint?._meta.guid ?? ''
      const path = `blueprintactions/replay-events/${encodeURIComponent(guid)}/${encodeURIComponent(id)}/replay`
      if (!(await simulate({}, path, true))) throw run.simulationError ?? new Error('Replay failed')
      return run.simulationSideEffectsNote
    },

    /** A window that follows a run into this blueprint shows it too. */
    join: (session: string): void =>
      void Object.assign(run, { issimulating: true, simulateRunning: true, simulatingSessionId: session }),
  }
}

export type Run = ReturnType<typeof createRun>

function failureText(error: unknown): string {
  const reason = isNoAnswer(error) ? 'the cluster did not answer' : messageOf(error)
  return `The run failed: ${reason}`
}
