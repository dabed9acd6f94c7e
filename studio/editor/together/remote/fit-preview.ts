import type { Lifetime } from '#core/events/lifetime'

/** Times at which the view is fitted again, since blocks may still arrive and the surrounding frame may still grow. */
const FIT_AT_MS = [0, 350, 900, 1800]
const RESIZED_MS = 260

/** Fits a preview inside another page into view, until somebody moves it, and again when its size changes. */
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
