const AWAY_MS = 5 * 60_000
const SIGNS = ['focus', 'pointermove', 'pointerdown', 'keydown'] as const

/**
 * Tells when somebody comes back to the window after a while, also when the computer slept or its clock was set
 * meanwhile. Answers what ends it.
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
