import type { ObjectDirective } from 'vue'

const STOPS = ':is(a[href], button, input, textarea, select, [tabindex]):not(:disabled)'
const openers = new WeakMap<HTMLElement, Element | null>()

function keepInside(event: KeyboardEvent): void {
  if (event.key !== 'Tab') return
  const dialog = event.currentTarget as HTMLElement
  const stops = [...dialog.querySelectorAll<HTMLElement>(STOPS)].filter(
    // The browser passes over what isn't drawn, such as the buttons of rows without the pointer.
    (element) => element.tabIndex >= 0 && element.checkVisibility(),
  )
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
  const { activeElement } = document
  if (activeElement !== from && !(event.shiftKey && activeElement === dialog)) return
  event.preventDefault()
  to?.focus()
}

/** A dialog that a menu's entry opens finds nobody with the keyboard: the menu has just gone. It gets the menu's opener. */
function handOver(opener: Element): void {
  let next = document.activeElement as HTMLElement | null
  while (next && !openers.has(next)) next = next.parentElement
  if (next && openers.get(next) === document.body) openers.set(next, opener)
}

function takeFocus(dialog: HTMLElement): void {
  const first = dialog.querySelector<HTMLElement>('[data-autofocus]') ?? dialog
  first.focus({ preventScroll: true })
}

/**
 * What had the keyboard may go, as a row with the button that removes it, or be disabled while its work is done, and then
 * gets it back. The next key is still meant for the dialog.
 */
function keepFocus(dialog: HTMLElement): void {
  let held: HTMLElement | null = null
  let paused: HTMLElement | null = null
  dialog.addEventListener('focusin', ({ target }) => {
    held = target as HTMLElement
    if (held !== dialog) paused = null
  })

  function look(): void {
    const { activeElement } = document
    if (paused && activeElement === dialog && !paused.matches(':disabled')) {
      paused.focus({ preventScroll: true })
    } else if (held?.matches(':disabled') && [held, document.body].includes(activeElement as HTMLElement)) {
      paused = held
      dialog.focus({ preventScroll: true })
    } else if (held?.isConnected === false && activeElement === document.body) takeFocus(dialog)
  }
  const changes = { childList: true, subtree: true, attributeFilter: ['disabled'] }
  new MutationObserver(look).observe(dialog, changes)
}

/**
 * For the element of a dialog: it takes the keyboard, or its [data-autofocus] element does, keeps it while the dialog
 * stands, and gives it back to whoever had it. (The browser complains of its own attribute in frames.)
 */
export const vDialogFocus: ObjectDirective<HTMLElement> = {
  mounted(dialog) {
    openers.set(dialog, document.activeElement)
    dialog.addEventListener('keydown', keepInside)
    keepFocus(dialog)
    dialog.tabIndex = -1
    dialog.style.outline = 'none'
    takeFocus(dialog)
  },
  unmounted(dialog) {
    const opener = openers.get(dialog)
    const isLost = document.activeElement === document.body || dialog.contains(document.activeElement)
    if (!(opener instanceof HTMLElement)) return
    if (!isLost) return handOver(opener)
    opener.focus({ preventScroll: true })
    // It may show only while what it stands in has the keyboard.
    if (document.activeElement !== opener) opener.closest<HTMLElement>('[tabindex]')?.focus({ preventScroll: true })
  },
}
