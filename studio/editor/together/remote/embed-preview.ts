import type { Lifetime } from '#core/events/lifetime'

/** Blocks may still come in, and the frame around the page still grow. */
const FIT_AT_MS = [0, 350, 900, 1800]
const RESIZED_MS = 260

/** A live preview within another page frames itself until somebody moves it, and again when its size changes. */
export function openEmbedPreview(fit: () => void, lifetime: Lifetime): void {
  const timers = FIT_AT_MS.map((ms) => setTimeout(fit, ms))
  let resized: ReturnType<typeof setTimeout> | undefined
  const stop = () => timers.forEach(clearTimeout)

  lifetime.own(() => {
    stop()
    clearTimeout(resized)
  })
  lifetime.listen(window, 'wheel', stop, { capture: true, once: true })
  lifetime.listen(window, 'pointerdown', stop, { capture: true, once: true })
  lifetime.listen(window, 'resize', () => {
    clearTimeout(resized)
    resized = setTimeout(fit, RESIZED_MS)
  })
}
