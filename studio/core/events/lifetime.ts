import type { Eventhub, EventName } from './hub'
import { keepApart } from './keep-apart'
import type { StudioEvents } from './studio-events'

/**
 * Collects the functions that end what an owner has started, and runs them in reverse order. One that is added after
 * the end, as by a late answer, runs at once.
 */
export function createLifetime() {
  const ends = new Set<() => void>()
  let isOver = false

  function own(end: () => void): void {
    if (isOver) keepApart(end)
    else ends.add(end)
  }

  return {
    own,

    listen<E extends Event>(
      target: EventTarget,
      event: string,
      listener: (event: E) => void,
      options?: AddEventListenerOptions,
    ): void {
      target.addEventListener(event, listener as EventListener, options)
      own(() => target.removeEventListener(event, listener as EventListener, options))
    },

    follow<Name extends EventName>(
      hub: Pick<Eventhub, 'on' | 'off'>,
      event: Name,
      listener: (...payload: StudioEvents[Name]) => void,
    ): void {
      hub.on(event, listener)
      own(() => hub.off(event, listener))
    },

    /** Acts so many milliseconds later, unless all has ended by then. The returned function calls it off. */
    after(ms: number, act: () => void): () => void {
      function stop(): void {
        clearTimeout(timer)
        ends.delete(stop)
      }
      const timer = setTimeout(() => {
        stop()
        act()
      }, ms)
      own(stop)
      return stop
    },

    dispose(): void {
      isOver = true
      const all = [...ends].reverse()
      ends.clear()
      for (const end of all) keepApart(end)
    },
  }
}

export type Lifetime = ReturnType<typeof createLifetime>
