/** Listeners by event name. One that throws stops neither the others nor the caller. */
export function createEvents<Events extends object>(report: (error: unknown) => void = console.error) {
  type Name = keyof Events
  const listeners = new Map<Name, Set<(payload: never) => void>>()

  return {
    on<K extends Name>(name: K, listener: (payload: Events[K]) => void): () => void {
      // A wrapper of its own, so that one function registered twice is two listeners.
      const own = (payload: Events[K]) => listener(payload)
      const known = listeners.get(name) ?? new Set()
      listeners.set(name, known.add(own))
      return () => void known.delete(own)
    },

    emit<K extends Name>(name: K, ...[payload]: Events[K] extends void ? [] : [Events[K]]): void {
      for (const listener of Array.from(listeners.get(name) ?? [])) {
        try {
          listener(payload as never)
        } catch (error) {
          report(error)
        }
      }
    },
  }
}
