import type { Eventhub, EventName } from '#core/eventhub'
import { keepApart } from '#core/keep-apart'
import type { StudioEvents } from '#core/studio-events'

/** Whoever starts something hands its end to a lifetime; what was started last ends first. */
export function createLifetime() {
  const ends: (() => void)[] = []
  return {
    own: (end: () => void): void => void ends.push(end),

    listen<E extends Event>(
      target: EventTarget,
      event: string,
      listener: (event: E) => void,
      options?: AddEventListenerOptions,
    ): void {
      target.addEventListener(event, listener as EventListener, options)
      ends.push(() => target.removeEventListener(event, listener as EventListener, options))
    },

    follow<Name extends EventName>(
      hub: Pick<Eventhub, 'on' | 'off'>,
      event: Name,
      listener: (...payload: StudioEvents[Name]) => void,
    ): void {
      hub.on(event, listener)
      ends.push(() => hub.off(event, listener))
    },

    dispose(): void {
      for (const end of ends.splice(0).reverse()) keepApart(end)
    },
  }
}

export type Lifetime = ReturnType<typeof createLifetime>
