/** Accents as they are shown until their letter comes, each with the mark that it becomes on a letter. */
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
 * Joins accents with their letters where the browser fails to. It does when an accent is typed just as the keyboard
 * moves to another field: the accent stays, and the letter comes after it. Such a letter has its own key code although
 * a word is being written, which happens in no other case.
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
