interface IdleOptions {
  /** The milliseconds of idle time that the next step needs. */
  needed?: number
  /** The milliseconds after which the work goes on even if the page is never idle. */
  limit?: number
}

/** Past the limit the work is done in slices of so many milliseconds, with a pause in between. */
const SLICE = 8
const PAUSE = 40

/**
 * Takes steps while the page is idle, until one doesn't answer true. A desktop window may never report its page as
 * idle, and an animated page has no time: hence the limit. The returned function stops the work.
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

/** The idle milliseconds that it takes to load a part of the page. */
export const LOADING_MS = 10

/** Makes a loader wait until the page is idle, for code that nobody needs at first sight. */
export const onceIdle =
  <T>(load: () => Promise<T>) =>
  (): Promise<T> =>
    new Promise((resolve) => whenIdle(() => void resolve(load()), { needed: LOADING_MS }))
