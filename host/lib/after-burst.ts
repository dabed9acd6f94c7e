/** Makes a function for calls that come in bursts: `action` runs once, when no call has come for `ms`. */
export function afterBurst(ms: number, action: () => void): () => void {
  let timer: NodeJS.Timeout | undefined
  return () => {
    clearTimeout(timer)
    timer = setTimeout(action, ms)
  }
}
