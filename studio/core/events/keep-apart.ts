/** One listener's fault reaches the console, but neither whoever called nor the other listeners. */
export function keepApart(run: () => void): void {
  try {
    run()
  } catch (error) {
    queueMicrotask(() => {
      throw error
    })
  }
}
