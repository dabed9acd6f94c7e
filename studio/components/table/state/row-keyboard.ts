import { keyName } from '#libs/key-name'
import { shallowReactive } from 'vue'

export interface RowKeyboardOptions {
  /** Does the operator work in this table, and not elsewhere on the page? */
  isActive(): boolean
  rowCount(): number
  /** False when there is no search box. */
  focusSearch(): boolean
  refresh(): void
  /** Scrolls the row into view and gives it the focus. */
  reveal(index: number): void
  /** The element of a row, if it is drawn. */
  rowElement(index: number): Element | null
}

const CONTROLS = 'a[href], button'
const PAUSE_MS = 500

const isTyping = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement &&
  (target.isContentEditable || target.matches('textarea, select, input:not([type=checkbox], [type=radio])'))

/** A search box has one line, so up and down have no use there once its own list is closed. */
const isSearchBox = (target: EventTarget | null): boolean =>
  target instanceof Element && target.matches('.search-box *')

/** Moving through the rows without the mouse. */
export function createRowKeyboard(options: RowKeyboardOptions) {
  /** False until the first pause, or arrow: the operator may still be typing into the page that was here before. */
  let isCalm = false
  let pressedAt = Date.now()

  const keyboard = shallowReactive({
    /** The index of the marked row, which may lie beyond the end of the list; -1 for none. */
    focusedRowIndex: -1,

    setFocusedRow(index: number): void {
      keyboard.focusedRowIndex = index
      if (index >= 0) options.reveal(index)
    },

    activateFocusedRow(): void {
      options.rowElement(keyboard.focusedRowIndex)?.querySelector<HTMLElement>(CONTROLS)?.click()
    },

    onKeydown(event: KeyboardEvent): void {
      isCalm ||= event.key.startsWith('Arrow') || Date.now() - pressedAt >= PAUSE_MS
      pressedAt = Date.now()
      if (event.defaultPrevented || !options.isActive() || document.querySelector('[aria-modal="true"]')) return
      if (handle(event)) event.preventDefault()
    },
  })

  const move = (step: number) => {
    const last = options.rowCount() - 1
    if (last < 0) return false
    keyboard.setFocusedRow(Math.min(Math.max(keyboard.focusedRowIndex + step, 0), last))
    return true
  }

  const KEYS: Record<string, (event: KeyboardEvent) => boolean> = {
    '/': options.focusSearch,
    r: () => {
      options.refresh()
      return true
    },
    arrowdown: () => move(1),
    j: () => move(1),
    arrowup: () => move(-1),
    k: () => move(-1),
    enter({ target, repeat }) {
      // Enter presses a link or button that has the focus. Held down, it was meant for one that has gone.
      const isOthers = repeat || (target instanceof Element && target.closest(CONTROLS))
      if (!isCalm || keyboard.focusedRowIndex < 0 || isOthers) return false
      keyboard.activateFocusedRow()
      return true
    },
    escape() {
      keyboard.focusedRowIndex = -1
      return false
    },
  }

  /** Handles a key, and answers whether it was for the table. */
  function handle(event: KeyboardEvent): boolean {
    const key = keyName(event)
    if (event.ctrlKey || event.metaKey) return key === 'k' && !event.shiftKey && options.focusSearch()
    if (event.altKey) return false
    if (isTyping(event.target)) {
      if (key !== 'arrowdown' || !isSearchBox(event.target)) return false
      keyboard.focusedRowIndex = -1
    }
    return Object.hasOwn(KEYS, key) && KEYS[key]!(event)
  }

  return keyboard
}
