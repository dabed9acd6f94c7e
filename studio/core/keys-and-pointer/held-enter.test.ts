// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { pressOnce } from './held-enter'

it.each([
  ['<button></button>', true, true],
  ['<button></button>', false, false],
  ['<input>', true, true],
  ['<textarea></textarea>', true, false],
])('Enter on %s, held %s, is ignored: %s', (markup, repeat, isIgnored) => {
  pressOnce(window)
  document.body.innerHTML = markup
  const event = new KeyboardEvent('keydown', { key: 'Enter', repeat, bubbles: true, cancelable: true })
  document.body.firstElementChild!.dispatchEvent(event)
  expect(event.defaultPrevented).toBe(isIgnored)
})
