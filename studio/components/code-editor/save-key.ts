import { useListener } from '#core/events/use-listener'
import { modKeyLabel } from '#core/keys-and-pointer/shortcut-labels'
import { keyName } from '#libs/key-name'

/** Ctrl+S, or Command+S, anywhere in the window while the component is shown. Answers its name, for a tooltip. */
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
