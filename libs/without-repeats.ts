/** Leaves out a call that equals one that still runs: the operator needn't be asked the same twice at once. */
export function withoutRepeats<T>(run: (argument: T) => Promise<void>): (argument: T) => Promise<void> {
  const running = new Set<string>()
  return async (argument) => {
    const key = JSON.stringify(argument)
    if (running.has(key)) return
    running.add(key)
    try {
      await run(argument)
    } finally {
      running.delete(key)
    }
  }
}
