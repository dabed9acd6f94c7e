/** Runs so many tasks at once, the others in their order. One whose signal is aborted before its turn never begins. */
export function createLine(most: number) {
  const waiting = new Set<() => void>()
  let running = 0

  const turn = (signal?: AbortSignal) =>
    new Promise<void>((begin, giveUp) => {
      if (signal?.aborted) return giveUp(signal.reason)
      if (running < most) {
        running++
        return begin()
      }
      waiting.add(begin)
      signal?.addEventListener('abort', () => waiting.delete(begin) && giveUp(signal.reason), { once: true })
    })

  function leave(): void {
    const [next] = waiting
    if (!next) return void running--
    waiting.delete(next)
    next()
  }

  return async <T>(task: () => Promise<T>, signal?: AbortSignal): Promise<T> => {
    await turn(signal)
    try {
      return await task()
    } finally {
      leave()
    }
  }
}
