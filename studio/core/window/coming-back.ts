const AWAY_MS = 5 * 60_000
const SIGNS = ['focus', 'pointermove', 'pointerdown', 'keydown'] as const

/**
 * Calls `back` when somebody returns to the window after a while, or the computer slept, or its clock was set. The
 * returned function ends this.
 */
export function watchComingBack(back: () => void): () => void {
  let seen = Date.now()
  const look = () => {
    const away = Math.abs(Date.now() - seen)
    seen = Date.now()
    if (away > AWAY_MS) back()
  }
  for (const sign of SIGNS) window.addEventListener(sign, look, { capture: true, passive: true })
  return () => SIGNS.forEach((sign) => window.removeEventListener(sign, look, true))
}
