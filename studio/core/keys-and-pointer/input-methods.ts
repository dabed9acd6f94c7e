/**
 * Chinese, Japanese and many others are written with keys that choose and end each word: Enter, Escape, the arrows. These
 * are no commands, so what the page does with keys begins after this. Listeners of the window hear all of them.
 */
export function leaveKeysToInputMethods(page: Pick<Document, 'addEventListener'>): void {
  const held = new Set<string>()
  page.addEventListener(
    'keydown',
    (event) => {
      // The code is that of a key which an input method took; some browsers end the word before they tell of the key.
      // Held a moment longer, the key still means the word that it has ended.
      const isTaken = event.isComposing || event.keyCode === 229 || (event.repeat && held.has(event.code))
      if (isTaken) event.stopPropagation()
      held[isTaken ? 'add' : 'delete'](event.code)
    },
    true,
  )
  // By then the word has ended, and the key looks like any other.
  page.addEventListener('keyup', (event) => held.delete(event.code) && event.stopPropagation(), true)
}
