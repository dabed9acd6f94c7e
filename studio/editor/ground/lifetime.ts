import type { Eventhub, EventName } from '#core/events/eventhub'
import { keepApart } from '#core/events/keep-apart'
import type { StudioEvents } from '#core/events/studio-events'

/** Whoever starts something hands its end to a lifetime; what was started last ends first. */
export function createLifetime() {
  const ends = new Set<() => void>()
  let isOver = false
  return {
    own: (end: () => void): void => void ends.add(end),

    listen<E extends Event>(
      target: EventTarget,
      event: string,
      listener: (event: E) => void,
      options?: AddEventListenerOptions,
    ): void {
      target.addEventListener(event, listener as EventListener, options)
      ends.add(() => target.removeEventListener(event, listener as EventListener, options))
    },

    follow<Name extends EventName>(
      hub: Pick<Eventhub, 'on' | 'off'>,
      event: Name,
      listener: (...payload: StudioEvents[Name]) => void,
    ): void {
      hub.on(event, listener)
      ends.add(() => hub.off(event, listener))
    },

    /** Does it so many milliseconds later, unless all has ended by then. What this answers calls it off. */
    after(ms: number, act: () => void): () => void {
      if (isOver) return () => {}
      function stop(): void {
        clearTimeout(timer)
        ends.delete(stop)
      }
      const timer = setTimeout(() => {
        stop()
        act()
      }, ms)
      ends.add(stop)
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
