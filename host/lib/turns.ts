/** Runs tasks of one key one after another, and different keys side by side. A failed task doesn't hold up the next. */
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
