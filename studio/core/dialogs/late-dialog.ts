import { defineComponent, h, nextTick, onScopeDispose, shallowRef, type Component } from 'vue'
import { eventhub, useEvent, type Eventhub, type EventName } from '../events/eventhub'
import { useListener } from '../events/use-listener'
import { LOADING_MS, whenIdle } from '../window/idle'

interface LateDialogOptions {
  /** Loads the code as soon as the page is idle, for a dialog that does more than wait for its event. */
  isSoon?: boolean
  /** Tells which keys the dialog handles. A key that comes before its code is sent again afterwards. */
  answers?: (event: KeyboardEvent) => boolean
  hub?: Eventhub
}

/** Loads the code of a dialog when its event first comes, and then repeats the event for the dialog. */
export function onFirst<Name extends EventName>(
  event: Name,
  load: () => Promise<{ default: Component }>,
  { isSoon = false, answers, hub = eventhub }: LateDialogOptions = {},
): Component {
  return defineComponent(() => {
    const dialog = shallowRef<Component>()
    let isAsked = false
    const fetchIt = async () => void (dialog.value = (await load()).default)
    if (isSoon) onScopeDispose(whenIdle(() => void fetchIt(), { needed: LOADING_MS }))
    useEvent(
      event,
      async (...payload) => {
        if (dialog.value || isAsked) return
        isAsked = true
        await fetchIt().finally(() => (isAsked = false))
        await nextTick()
        hub.emit(event, ...payload)
      },
      hub,
    )
    async function press(event: KeyboardEvent): Promise<void> {
      if (dialog.value || !answers?.(event)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      await fetchIt()
      await nextTick()
      window.dispatchEvent(new KeyboardEvent(event.type, event))
    }
    if (answers) useListener(window, 'keydown', press, { capture: true })
    return () => dialog.value && h(dialog.value)
  })
}
