/** Asks again at a steady pace, but never while the last answer is still on its way: a slow cluster would give none. */
export function createPolling({ poll, isBusy }: { poll(): void; isBusy(): boolean }) {
  let timer: ReturnType<typeof setInterval> | undefined
  return {
    start(ms: number): void {
      clearInterval(timer)
      timer = setInterval(() => isBusy() || poll(), ms)
    },
    stop: (): void => clearInterval(timer),
  }
}
