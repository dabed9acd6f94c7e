import { keyName } from '#libs/key-name'
import type { ObjectDirective } from 'vue'
import { tabStops } from '../keys-and-pointer/tab-stops'
import { isInField } from '../keys-and-pointer/typing-pause'

const openers = new WeakMap<HTMLElement, Element | null>()

function keepInside(event: KeyboardEvent): void {
  if (event.key !== 'Tab') return
  const dialog = event.currentTarget as HTMLElement
  const stops = tabStops(dialog)
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
  const { activeElement } = document
  if (activeElement !== from && !(event.shiftKey && activeElement === dialog)) return
  event.preventDefault()
  to?.focus()
}

/** Ctrl+A selects the texts of the dialog. The browser would select the page behind it, too. */
function selectInside(event: KeyboardEvent): void {
  const isSelectAll = (event.ctrlKey || event.metaKey) && keyName(event) === 'a'
  if (!isSelectAll || event.defaultPrevented || isInField()) return
  event.preventDefault()
  getSelection()?.selectAllChildren(event.currentTarget as HTMLElement)
}

/** The dialog that lies above an element. A later dialog in the document covers what comes before it. */
export function dialogAbove(element: Element): HTMLElement | undefined {
  const top = [...document.querySelectorAll<HTMLElement>('[aria-modal="true"]')].at(-1)
  return top && element.compareDocumentPosition(top) & Node.DOCUMENT_POSITION_FOLLOWING ? top : undefined
}

/**
 * A menu has gone by the time the dialog that it opened closes, so the keyboard then returns to the menu's opener. So
 * it does when a dialog below the open one has gone.
 */
function handOver(gone: HTMLElement, opener: Element): void {
  let next = document.activeElement as HTMLElement | null
  while (next && !openers.has(next)) next = next.parentElement
  if (next && [document.body, gone].includes(openers.get(next) as HTMLElement)) openers.set(next, opener)
}

/** Lets nobody have the keyboard back when the dialog closes: the operator has gone elsewhere from there. */
export const forgetOpener = (dialog: HTMLElement): void => void openers.set(dialog, null)

/** Gives the keyboard to a dialog, or to its [data-autofocus] element. */
export function takeFocus(dialog: HTMLElement): void {
  const first = dialog.querySelector<HTMLElement>('[data-autofocus]') ?? dialog
  first.focus({ preventScroll: true })
}

/**
 * Keeps the keyboard in the dialog when the focused element is removed, or disabled while its work is done. A disabled
 * element gets the keyboard back once it is enabled.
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
 * Gives the keyboard to a dialog, or to its [data-autofocus] element, keeps it there while the dialog stands, and then
 * returns it to whoever had it. (In frames the browser complains about its own `autofocus`.)
 */
export const vDialogFocus: ObjectDirective<HTMLElement> = {
  mounted(dialog) {
    dialog.addEventListener('keydown', keepInside)
    dialog.addEventListener('keydown', selectInside)
    keepFocus(dialog)
    dialog.tabIndex = -1
    dialog.style.outline = 'none'
    // A dialog that opens by itself, below another one, gets the keyboard when that closes, and passes it on.
    const above = dialogAbove(dialog)
    openers.set(dialog, above ? (openers.get(above) ?? null) : document.activeElement)
    if (above) openers.set(above, dialog)
    else takeFocus(dialog)
  },
  // One that fades away covers nothing any more.
  beforeUnmount: (dialog) => dialog.removeAttribute('aria-modal'),
  unmounted(dialog) {
    const opener = openers.get(dialog)
    const isLost = document.activeElement === document.body || dialog.contains(document.activeElement)
    if (!(opener instanceof HTMLElement)) return
    if (!isLost) return handOver(dialog, opener)
    opener.focus({ preventScroll: true })
    // The opener may be visible only while the element around it has the keyboard.
    if (document.activeElement !== opener) opener.closest<HTMLElement>('[tabindex]')?.focus({ preventScroll: true })
    // A dialog is still there while it fades away, and has to give up the keyboard also where nobody takes it.
    if (dialog.contains(document.activeElement)) (document.activeElement as HTMLElement).blur()
  },
}
