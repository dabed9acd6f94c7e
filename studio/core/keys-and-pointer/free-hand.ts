const waiting = new Set<() => void>()
let isHolding = false

function follow({ buttons }: PointerEvent): void {
  // Odd: the first button, or a finger.
  isHolding = buttons % 2 === 1
  // What is let go finds its place first.
  if (!isHolding && waiting.size) setTimeout(runWaiting)
}

function runWaiting(): void {
  if (isHolding) return
  for (const task of Array.from(waiting)) if (waiting.delete(task)) task()
}

/** Watches what the operator holds with the mouse or a finger. */
export function watchHand(): () => void {
  const events = ['pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const
  for (const event of events) addEventListener(event, follow, true)
  return () => events.forEach((event) => removeEventListener(event, follow, true))
}

/**
 * Runs the task when the operator holds nothing: a block is dropped wherever the canvas was moved under it. Answers how
 * to call the task off.
 */
export function onceHandIsFree(task: () => void): () => void {
  if (isHolding) waiting.add(task)
  else task()
  return () => void waiting.delete(task)
}
