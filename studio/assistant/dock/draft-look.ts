import type { Lifetime } from '#core/events/lifetime'

const CALM_MS = 1000

/**
 * Looks at what has become of a draft whose blueprint has changed. The first of several changes leads to a look at
 * once, all others to one more when they pause.
 */
export function createDraftLook(lifetime: Pick<Lifetime, 'after'>, look: () => unknown): () => void {
  let callOff: (() => void) | null = null
  return () => {
    const isFirst = !callOff
    callOff?.()
    if (isFirst) look()
    callOff = lifetime.after(CALM_MS, () => {
      callOff = null
      if (!isFirst) look()
    })
  }
}
