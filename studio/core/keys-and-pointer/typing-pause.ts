const PAUSE_MS = 2000

export const isInField = (): boolean =>
  document.activeElement?.matches('input, textarea, select, [contenteditable]') ?? false

/** Waits until nobody types, so that a page doesn't go away in the middle of a sentence. */
export async function typingPause(): Promise<void> {
  let last = performance.now()
  const note = () => void (last = performance.now())
  window.addEventListener('keydown', note, true)
  while (isInField() && performance.now() - last < PAUSE_MS) await new Promise((resolve) => setTimeout(resolve, 100))
  window.removeEventListener('keydown', note, true)
}
