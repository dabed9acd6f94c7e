/**
 * Runs in every page, handed to the guard: cut, copy and paste for whoever has the mouse in hand. On some systems these
 * windows have no menu of the browser's, and on the others it holds more than belongs here. `edit` does what was
 * chosen, in the field that has the keyboard.
 */
export function fieldMenu(edit: (command: string) => void) {
  // `!important`, so that the page's own styles can't move, hide or change the menu.
  const style = (x: number, y: number) => `
    :host { all: initial !important; position: fixed !important; left: ${x}px !important; top: ${y}px !important;
      padding: 4px !important; border-radius: 8px !important; background: #222427 !important;
      box-shadow: 0 0 0 1px #ffffff21, 0 10px 28px #0000006b !important }
    button { all: initial; display: block; box-sizing: border-box; width: 160px; padding: 6px 12px; border-radius: 4px;
      color: #e8e9eb; font: 13px system-ui, sans-serif }
    button:disabled { color: #6a6f77 }
    button:enabled:hover { background: #ffffff14 }`
  const sheet = new CSSStyleSheet()
  // Without its namespace an element would be of no use in pictures and the like, which are documents of another kind.
  const element = <Tag extends 'div' | 'button'>(tag: Tag) =>
    document.createElementNS('http://www.w3.org/1999/xhtml', tag) as HTMLElementTagNameMap[Tag]
  const place = element('div')
  const root = place.attachShadow({ mode: 'closed' })
  root.adoptedStyleSheets = [sheet]
  const buttons = ['Cut', 'Copy', 'Paste'].map((text) =>
    Object.assign(element('button'), { value: text.toLowerCase(), textContent: text }),
  )
  root.append(...buttons)

  // A page must not get at the clipboard by drawing something else over the menu, also when it takes that away just
  // before the press, or in the midst of it: whoever presses has to have had the time to see what they press.
  const TO_SEE_MS = 300
  let seenSince = Infinity
  let isMeant = false
  const watch = (changes: (IntersectionObserverEntry & { isVisible?: boolean })[]) =>
    void (seenSince = changes.at(-1)!.isVisible === true ? Math.min(seenSince, performance.now()) : Infinity)
  const observer = new IntersectionObserver(watch, { trackVisibility: true, delay: 100 } as IntersectionObserverInit)

  const close = () => {
    observer.disconnect()
    seenSince = Infinity
    isMeant = false
    place.remove()
  }
  const hear = (event: Event) => {
    if (!place.isConnected) return
    const isInside = event.target === place
    if (!isInside) close()
    if (!isInside && !(event instanceof KeyboardEvent && event.key === 'Escape')) return
    // The field keeps the keyboard, and the page hears nothing that would close what the field stands in.
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event.type === 'pointerdown') isMeant = performance.now() - seenSince > TO_SEE_MS
    if (event.type !== 'click' || !event.isTrusted || !isMeant || seenSince === Infinity) return
    const { clientX, clientY } = event as MouseEvent
    const button = buttons.find((one) => one === root.elementFromPoint(clientX, clientY))
    if (!button || button.disabled) return
    close()
    edit(button.value)
  }
  for (const type of ['pointerdown', 'mousedown', 'click', 'contextmenu', 'keydown'])
    addEventListener(type, hear, { capture: true })
  addEventListener('blur', close)

  return (field: Element, { clientX, clientY }: MouseEvent) => {
    const isMarked = String(getSelection()) !== ''
    for (const button of buttons) button.disabled = button.value !== 'paste' && !isMarked
    // What lies outside of a modal dialog takes no press.
    ;(field.closest('dialog:modal') ?? document.documentElement).append(place)
    place.popover = 'manual'
    place.showPopover()
    sheet.replaceSync(style(0, 0))
    const { offsetWidth, offsetHeight } = place
    const within = (at: number, room: number) => Math.max(0, Math.min(at, room))
    sheet.replaceSync(style(within(clientX, innerWidth - offsetWidth), within(clientY, innerHeight - offsetHeight)))
    observer.observe(place)
  }
}
