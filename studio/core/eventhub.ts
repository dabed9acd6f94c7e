type Listener = (...args: never[]) => void

/**
 * Every handler runs before `emit` returns, in the order of registration. What an event carries is agreed between its
 * senders and its listeners.
 */
export function createEventhub() {
  const listeners = new Map<string, readonly Listener[]>()
  const listenersOf = (event: string) => listeners.get(event) ?? []

  function on(event: string, listener: Listener): void {
    listeners.set(event, [...listenersOf(event), listener])
  }

  function off(event: string, listener: Listener): void {
    listeners.set(
      event,
      listenersOf(event).filter((other) => other !== listener),
    )
  }

  function emit(event: string, ...args: unknown[]): void {
    for (const listener of listenersOf(event)) {
      try {
        listener(...(args as never[]))
      } catch (error) {
        // One screen's fault reaches the console, but neither the sender nor the other screens.
        queueMicrotask(() => {
          throw error
        })
      }
    }
  }

  return { emit, on, off, removeListener: off }
}

export type Eventhub = ReturnType<typeof createEventhub>

export const eventhub = createEventhub()
