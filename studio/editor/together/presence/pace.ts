/** Runs a function at once, and then at most once in each interval. Calls in between lead to one run at its end. */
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
    /** Cancels a run that is still to come. */
    rest: (): void => void (isDue = false),
  }
}
