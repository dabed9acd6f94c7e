/** Runs tasks one after another, and those of another key beside them. One that fails holds up none of those behind it. */
export function createTurns() {
  const last = new Map<unknown, Promise<unknown>>()
  return <T>(task: () => Promise<T>, key?: unknown): Promise<T> => {
    const turn = (last.get(key) ?? Promise.resolve()).then(task)
    const over: Promise<unknown> = turn
      .catch(() => {})
      .then(() => {
        if (last.get(key) === over) last.delete(key)
      })
    last.set(key, over)
    return turn
  }
}
