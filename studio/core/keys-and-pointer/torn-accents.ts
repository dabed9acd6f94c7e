/** What is seen of an accent until its letter comes, and the mark that it is on a letter. */
const MARKS: Readonly<Record<string, string>> = {
  '`': '\u0300',
  '´': '\u0301',
  '^': '\u0302',
  '~': '\u0303',
  '¯': '\u0304',
  '˘': '\u0306',
  '˙': '\u0307',
  '¨': '\u0308',
  '°': '\u030a',
  '˚': '\u030a',
  '˝': '\u030b',
  ˇ: '\u030c',
  '¸': '\u0327',
  '˛': '\u0328',
}

function joined(accent: string, key: string): string {
  if (key === ' ') return accent
  const letter = (key + MARKS[accent]).normalize()
  return letter.length === 1 ? letter : accent + key
}

/**
 * The browser forgets an accent that is pressed in the moment in which the keyboard goes to another field: it stays there,
 * and its letter comes after it as if alone. Only then does a letter have its own key code while a word is written.
 */
export function mendTornAccents(page: Pick<Document, 'addEventListener'>): void {
  let accent = ''
  page.addEventListener('compositionupdate', ({ data }) => void (accent = data), true)
  page.addEventListener('compositionend', () => void (accent = ''), true)
  page.addEventListener(
    'keydown',
    (event) => {
      const { key, keyCode, isComposing } = event
      if (!isComposing || keyCode === 229 || key.length !== 1 || !(accent in MARKS)) return
      event.preventDefault()
      getSelection()!.modify('extend', 'backward', 'character')
      document.execCommand('insertText', false, joined(accent, key))
      accent = ''
    },
    true,
  )
}
