import { onScopeDispose } from 'vue'

/** Listens to the window or the document for as long as the calling component lives. */
export function useListener<Name extends keyof WindowEventMap>(
  target: Window | Document,
  event: Name,
  listener: (event: WindowEventMap[Name]) => void,
  options?: AddEventListenerOptions,
): void {
  target.addEventListener(event, listener as EventListener, options)
  onScopeDispose(() => target.removeEventListener(event, listener as EventListener, options))
}
