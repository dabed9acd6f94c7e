/** Whether nothing on the page has the keyboard. */
export const isKeyboardFree = (page = document): boolean => page.activeElement?.matches('body, .unseen-field') ?? true

/** After a press by pointer the keys are for the canvas again, also once what the button has opened is closed. */
export function giveKeyboardBack({ detail, target }: MouseEvent): void {
  if (detail && !(target as Element).closest('.popup')) (document.activeElement as HTMLElement).blur()
}

/** Whether a word is being composed in the unseen field. Without the keyboard an accent would lose its letter. */
export const isComposing = (page = document): boolean =>
  page.activeElement?.matches('.unseen-field[aria-busy="true"]') ?? false

/**
 * An invisible field for text that is typed before there is a place for it. Only in a field does the browser put
 * accents on letters, compose words and paste. It hands each text to `take`, and is empty again.
 */
export function createUnseenField(label: string, take: (text: string) => void) {
  const element = document.createElement('textarea')
  element.ariaLabel = label
  element.className = 'unseen-field'
  element.inputMode = 'none'
  element.style.cssText = 'position: fixed; top: 0; left: 0; width: 1px; height: 1px; opacity: 0; pointer-events: none'
  function empty(): void {
    const { value } = element
    element.value = ''
    if (value) take(value)
  }
  function end(): void {
    element.ariaBusy = null
    empty()
  }
  element.addEventListener('compositionstart', () => void (element.ariaBusy = 'true'))
  element.addEventListener('compositionend', end)
  element.addEventListener('input', (event) => (event as InputEvent).isComposing || end())

  return {
    element,
    begin(): void {
      if (!element.isConnected) document.body.append(element)
      element.focus({ preventScroll: true })
    },
    end(): void {
      element.blur()
      empty()
      element.remove()
    },
  }
}
