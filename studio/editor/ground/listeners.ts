import { keepApart } from '#core/events/keep-apart'

/** The listeners for one kind of news. */
export function createListeners<Args extends unknown[]>() {
  const listeners = new Set<(...args: Args) => void>()
  return {
    add(listener: (...args: Args) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    tell(...args: Args): void {
      for (const listener of listeners) keepApart(() => listener(...args))
    },
  }
}
