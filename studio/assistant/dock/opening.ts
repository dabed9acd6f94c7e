import { isPanelKey } from '#core/keys-and-pointer/panel-key'
import { dropFurtherPresses } from '#core/keys-and-pointer/second-press'
import { eventhub } from '#core/events/eventhub'
import { holdKeyboard } from '#core/window/desktop'
import { nextTick, onMounted, watch, type Ref } from 'vue'
import type { Dock } from './dock'

/** Opens and closes the panel, by event and by key, and leads the keyboard into it and back. */
export function useOpening(
  { composer, isOpen, isWindowed, lifetime, setup, thread }: Dock,
  panel: Readonly<Ref<HTMLElement | null>>,
) {
  const hasKeyboard = () => Boolean(panel.value?.contains(document.activeElement))
  let before: Element | null = null
  /** What was clicked shows no ring, and gets none when the keyboard comes back from the panel. */
  let hadRing = false
  let release = () => {}

  /** Until there is something to write in, the panel itself holds the keyboard, and passes it on. */
  async function takeKeyboard(): Promise<void> {
    await nextTick()
    if (setup.state.value === 'ready') composer.focus()
    else panel.value?.focus()
  }

  function toggle(): void {
    if (isWindowed) return
    dropFurtherPresses()
    if (!isOpen.value) {
      before = document.activeElement
      hadRing = before?.matches(':focus-visible') === true
    }
    isOpen.value = !isOpen.value
  }

  watch(isOpen, (opens) => {
    eventhub.emit('assistant:dock', opens && !isWindowed)
    if (opens) return void takeKeyboard()
    if (hasKeyboard()) {
      ;(document.activeElement as HTMLElement).blur()
      if (before instanceof HTMLElement) before.focus({ focusVisible: hadRing })
    }
    release()
  })
  // What has the keyboard may go with its screen.
  watch(setup.state, () => void (hasKeyboard() && takeKeyboard()))
  if (isWindowed) {
    onMounted(takeKeyboard)
    // While another cluster's page is in front, the box would call the keyboard away from that.
    let isDue = false
    watch(thread.talk, () => void (isDue = !document.hasFocus()))
    lifetime.listen(window, 'focus', () => {
      if (isDue || !hasKeyboard()) void takeKeyboard()
      isDue = false
    })
  }

  lifetime.follow(eventhub, 'assistant:toggle', toggle)
  lifetime.listen<KeyboardEvent>(
    window,
    'keydown',
    (event) => {
      if (isWindowed || !isPanelKey(event)) return
      event.preventDefault()
      event.stopPropagation()
      if (!event.repeat) toggle()
    },
    { capture: true },
  )
  lifetime.own(() => release())

  return {
    hasKeyboard,
    takeKeyboard,
    /** While somebody types here, the canvas leaves its shortcuts alone. */
    enter(): void {
      release()
      release = holdKeyboard('assistant')
    },
    leave({ relatedTarget }: FocusEvent): void {
      if (!panel.value?.contains(relatedTarget as Node | null)) release()
    },
  }
}
