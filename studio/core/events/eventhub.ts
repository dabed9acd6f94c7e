import { onScopeDispose } from 'vue'
import { eventhub, type Eventhub, type EventName, type Listener } from './hub'

export { createEventhub, eventhub, type Eventhub, type EventName } from './hub'

/** Listens for as long as the component lives that calls it. */
export function useEvent<Name extends EventName>(
  event: Name,
  listener: Listener<Name>,
  hub: Pick<Eventhub, 'on' | 'off'> = eventhub,
): void {
  hub.on(event, listener)
  onScopeDispose(() => hub.off(event, listener))
}
