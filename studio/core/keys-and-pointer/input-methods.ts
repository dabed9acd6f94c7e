/**
 * Keeps the keys of input methods from the page's commands. In Chinese, Japanese and many other languages Enter, Escape
 * and the arrows choose and end each word. Capturing listeners of the window still hear them.
 */
export function leaveKeysToInputMethods(page: Pick<Document, 'addEventListener'>): void {
  const held = new Set<string>()
  page.addEventListener(
    'keydown',
    (event) => {
      // Key code 229 marks a key that an input method took: some browsers end the word before they tell of the key. The
      // repeats of a key that ended a word belong to that word, too.
      const isTaken = event.isComposing || event.keyCode === 229 || (event.repeat && held.has(event.code))
      if (isTaken) event.stopPropagation()
      held[isTaken ? 'add' : 'delete'](event.code)
    },
    true,
  )
  // When such a key is released, the word has ended and the key looks like any other.
  page.addEventListener('keyup', (event) => held.delete(event.code) && event.stopPropagation(), true)
}
