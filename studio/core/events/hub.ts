import { keepApart } from './keep-apart'
import type { StudioEvents } from './studio-events'

// This file is apart from `eventhub.ts` for the code that runs before the pages' own and does without Vue.

export type EventName = keyof StudioEvents
export type Listener<Name extends EventName> = (...payload: StudioEvents[Name]) => void

/** Every handler runs before `emit` returns, in the order of registration. */
export function createEventhub() {
  const listeners = new Map<EventName, readonly Listener<never>[]>()
  const listenersOf = (event: EventName) => listeners.get(event) ?? []

  function on<Name extends EventName>(event: Name, listener: Listener<Name>): void {
    listeners.set(event, [...listenersOf(event), listener])
  }

  function off<Name extends EventName>(event: Name, listener: Listener<Name>): void {
    listeners.set(
      event,
      listenersOf(event).filter((other) => other !== listener),
    )
  }

  function emit<Name extends EventName>(event: Name, ...payload: StudioEvents[Name]): void {
    for (const listener of listenersOf(event)) keepApart(() => (listener as Listener<Name>)(...payload))
  }

  return { emit, on, off }
}

export type Eventhub = ReturnType<typeof createEventhub>

export const eventhub = createEventhub()
