interface IdleOptions {
  /** So many milliseconds must be left of a moment for the next step. */
  needed?: number
  /** After so many milliseconds the work goes on all the same. */
  limit?: number
}

/** Past the limit, work takes so many milliseconds at a time, with a pause in between. */
const SLICE = 8
const PAUSE = 40

/**
 * Takes steps while the page is idle, until one doesn't answer true. The page in a desktop window may never be told that
 * it is idle, and one that always moves has no time: hence the limit. Answers what stops it.
 */
export function whenIdle(step: () => unknown, { needed = 1, limit = 1000 }: IdleOptions = {}): () => void {
  let due = performance.now() + limit
  let idle = 0

  function work(moment: IdleDeadline): void {
    const began = performance.now()
    const end = began < due ? began : began + SLICE
    while (moment.timeRemaining() > needed || performance.now() < end) if (step() !== true) return
    if (end > began) due = performance.now() + PAUSE
    wait()
  }
  function wait(): void {
    idle = requestIdleCallback(work, { timeout: Math.max(1, due - performance.now()) })
  }
  wait()
  return () => cancelIdleCallback(idle)
}

/** What reading in a part of the page takes. */
export const LOADING_MS = 10

/** A loader for what nobody needs at first sight: its code waits until the page has time. */
export const onceIdle =
  <T>(load: () => Promise<T>) =>
  (): Promise<T> =>
    new Promise((resolve) => whenIdle(() => void resolve(load()), { needed: LOADING_MS }))
