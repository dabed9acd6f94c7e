import { setImmediate, setTimeout } from 'node:timers/promises'
import { ApiError } from '../errors'

/** How long a run may keep the cluster from answering others. */
const TURN = 5

export interface Turns {
  /** Ask before every step: others get their turn, and the time of the run may be over. */
  next(): Promise<void>
  /** Waits, but not beyond the end of the run. */
  pause(ms: number): Promise<void>
  /** Milliseconds that others took. */
  readonly waited: number
}

/** Lets a run and everybody else take turns, and ends the run with RUN_TIMEOUT after so many milliseconds. */
export function createTurns(limit: number, signal?: AbortSignal): Turns {
  const end = performance.now() + limit
  let turn = performance.now() + TURN
  let waited = 0
  const turns: Turns = {
    async next() {
      const now = performance.now()
      if (now < turn) return
      if (now >= end || signal?.aborted) throw new ApiError('RUN_TIMEOUT', {}, 504)
      await setImmediate()
      waited += performance.now() - now
      turn = performance.now() + TURN
    },
    async pause(ms) {
      await setTimeout(Math.max(0, Math.min(ms, end - performance.now())), undefined, { signal })
      turn = 0
      await turns.next()
    },
    get waited() {
      return waited
    },
  }
  return turns
}
