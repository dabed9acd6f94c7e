/** Runs at once, then at most once in so many milliseconds; what was asked for meanwhile is made up for at the end. */
export function createPace(ms: number, run: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isDue = false

  function now(): void {
    clearTimeout(timer)
    isDue = false
    timer = setTimeout(() => {
      timer = undefined
      if (isDue) now()
    }, ms)
    run()
  }

  return {
    now,
    ask(): void {
      if (timer === undefined) now()
      else isDue = true
    },
    /** Drops what was asked for and has not run yet. */
    rest: (): void => void (isDue = false),
  }
}
