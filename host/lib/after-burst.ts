/** A call that comes in bursts: `action` runs once, when no other has come for that long. */
export function afterBurst(ms: number, action: () => void): () => void {
  let timer: NodeJS.Timeout | undefined
  return () => {
    clearTimeout(timer)
    timer = setTimeout(action, ms)
  }
}
