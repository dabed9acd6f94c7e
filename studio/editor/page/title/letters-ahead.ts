import { beginOf } from '#libs/letters'
import { createUnseenField } from '../../ground/unseen-field'

/** Letters are kept for no longer than this: by then the field for the name has appeared, or never will. */
const LIMIT_MS = 15_000

let letters = ''
let stop = (): void => {}

/** Keeps the letters that are typed before the field for a new blueprint's name appears. */
export function keepLetters(): void {
  stop()
  letters = ''
  // Line breaks are dropped, since a name has one line.
  const field = createUnseenField('Name of the new blueprint', (text) => (letters += text.replaceAll('\n', '')))
  field.begin()
  function keep(event: KeyboardEvent): void {
    const { key, target } = event
    // The key of a character that another program types is a NUL. The field gets the right one.
    const isText = key.length === 1 && key !== '\0' && !event.ctrlKey && !event.metaKey && !event.altKey
    const isOthers = target !== field.element && target instanceof Element && target.matches('input, textarea')
    if ((!isText && key !== 'Backspace') || event.isComposing || isOthers) return
    letters = isText ? letters + key : beginOf(letters, letters.length - 1)
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener('keydown', keep, true)
  const timer = setTimeout(() => stop(), LIMIT_MS)
  stop = () => {
    clearTimeout(timer)
    field.end()
    window.removeEventListener('keydown', keep, true)
  }
}

export function takeLetters(): string {
  stop()
  const taken = letters.trimStart()
  letters = ''
  return taken
}
