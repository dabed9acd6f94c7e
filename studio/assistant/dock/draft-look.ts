import type { Lifetime } from '#core/events/lifetime'

const CALM_MS = 1000

/**
 * Looks what has become of a draft, each time that its blueprint has changed: at once, but while somebody goes on
 * changing it only when they pause.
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
