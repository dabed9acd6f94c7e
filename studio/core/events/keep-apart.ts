/** Runs a listener. Its error reaches the console, but neither the caller nor the other listeners. */
export function keepApart(run: () => void): void {
  try {
    run()
  } catch (error) {
    queueMicrotask(() => {
      throw error
    })
  }
}
