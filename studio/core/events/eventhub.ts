import { onScopeDispose } from 'vue'
import { eventhub, type Eventhub, type EventName, type Listener } from './hub'

export { createEventhub, eventhub, type Eventhub, type EventName } from './hub'

/** Listens to an event for as long as the calling component lives. */
export function useEvent<Name extends EventName>(
  event: Name,
  listener: Listener<Name>,
  hub: Pick<Eventhub, 'on' | 'off'> = eventhub,
): void {
  hub.on(event, listener)
  onScopeDispose(() => hub.off(event, listener))
}
