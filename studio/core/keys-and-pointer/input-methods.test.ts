// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { leaveKeysToInputMethods } from './input-methods'

it('keys with which a word is written are no commands', () => {
  leaveKeysToInputMethods(document)
  const [observed, commands]: [string[], string[]] = [[], []]
  for (const type of ['keydown', 'keyup']) {
    window.addEventListener(type, () => observed.push(type), true)
    document.body.addEventListener(type, () => commands.push(type))
  }
  const press = (type: string, more = {}) =>
    document.body.dispatchEvent(new KeyboardEvent(type, { key: 'Enter', code: 'Enter', bubbles: true, ...more }))
  for (const more of [{ isComposing: true }, { keyCode: 229 }]) {
    press('keydown', more)
    // The key is held until after the word has ended.
    press('keydown', { repeat: true })
    press('keyup')
  }
  expect([observed.length, commands]).toEqual([6, []])
  press('keydown')
  press('keyup')
  expect(commands).toEqual(['keydown', 'keyup'])
})
