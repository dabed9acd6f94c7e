import { beginOf } from '#libs/letters'
import { createUnseenField } from '../../ground/unseen-field'

/** Nobody types a name for longer before there is a field for it. */
const LIMIT_MS = 15_000

let letters = ''
let stop = (): void => {}

/** Whoever makes a blueprint types its name at once: until the field is there, the letters are kept for it. */
export function keepLetters(): void {
  stop()
  letters = ''
  // A name has one line.
  const field = createUnseenField('Name of the new blueprint', (text) => (letters += text.replaceAll('\n', '')))
  field.begin()
  function keep(event: KeyboardEvent): void {
    const { key, target } = event
    const isText = key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey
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
