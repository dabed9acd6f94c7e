/**
 * For what is typed before there is a place for it: only in a field does the browser put accents on letters, compose
 * words, and paste. It hands over each text and is empty again.
 */
export function createUnseenField(label: string, take: (text: string) => void) {
  const element = document.createElement('textarea')
  element.ariaLabel = label
  element.inputMode = 'none'
  element.style.cssText = 'position: fixed; top: 0; left: 0; width: 1px; height: 1px; opacity: 0; pointer-events: none'
  function empty(): void {
    const { value } = element
    element.value = ''
    if (value) take(value)
  }
  element.addEventListener('compositionend', empty)
  element.addEventListener('input', (event) => (event as InputEvent).isComposing || empty())

  return {
    element,
    begin(): void {
      document.body.append(element)
      element.focus({ preventScroll: true })
    },
    end(): void {
      element.blur()
      empty()
      element.remove()
    },
  }
}
