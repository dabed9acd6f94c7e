import { useListener } from '#core/events/use-listener'
import { modKeyLabel } from '#core/keys-and-pointer/shortcut-labels'
import { keyName } from '#libs/key-name'

/** Saves on Ctrl+S, or Command+S, while the component is shown. Returns the key's name for a tooltip. */
export function useSaveKey(save: () => unknown): string {
  function onKeydown(event: KeyboardEvent): void {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || keyName(event) !== 's') return
    event.preventDefault()
    event.stopPropagation()
    if (!event.repeat) save()
  }
  useListener(window, 'keydown', onKeydown, { capture: true })
  return `${modKeyLabel(navigator.userAgent)}S`
}
