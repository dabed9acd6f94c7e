const waiting = new Set<() => void>()
let isHolding = false

function follow({ buttons }: PointerEvent): void {
  // An odd number means the first mouse button, or a finger.
  isHolding = buttons % 2 === 1
  // The drop itself is handled before the waiting tasks.
  if (!isHolding && waiting.size) setTimeout(runWaiting)
}

function runWaiting(): void {
  if (isHolding) return
  for (const task of Array.from(waiting)) if (waiting.delete(task)) task()
}

/** Watches whether the operator holds something with the mouse or a finger. */
export function watchHand(): () => void {
  const events = ['pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const
  for (const event of events) addEventListener(event, follow, true)
  return () => events.forEach((event) => removeEventListener(event, follow, true))
}

/**
 * Runs the task once the operator holds nothing: if the canvas moved under a dragged block, the block would be dropped
 * in the wrong place. The returned function calls the task off.
 */
export function onceHandIsFree(task: () => void): () => void {
  if (isHolding) waiting.add(task)
  else task()
  return () => void waiting.delete(task)
}
