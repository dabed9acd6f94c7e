// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { watchCalm } from '#libs/calm'
import { shellBoxes } from './boxes'

const answers: unknown[] = []
const boxes = shellBoxes((_, data) => answers.push(data), { keepFocus: () => () => {}, watchCalm })
const ask = (id: number) =>
  boxes.ask({ id, kind: 'question', message: `Import ${id}?`, buttons: ['Import', 'Cancel'], cancelId: 1 })
const press = (id: number, text: string) => {
  const box = [...document.querySelectorAll('dialog')].find((dialog) => dialog.textContent.includes(`Import ${id}?`))!
  const button = [...box.querySelectorAll('button')].find(({ textContent }) => textContent === text)!
  button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  button.click()
}
/** Presses a key as in a browser: Tab goes on to the other button, and Enter presses the one with the keyboard. */
const key = (name: string) => {
  const button = document.activeElement as HTMLButtonElement
  button.dispatchEvent(new KeyboardEvent('keydown', { key: name, bubbles: true }))
  if (name === 'Tab') ((button.nextSibling ?? button.previousSibling) as HTMLButtonElement).focus()
  if (name === 'Enter') (document.activeElement as HTMLButtonElement).click()
}
const pass = (ms: number) => void vi.advanceTimersByTime(ms)

beforeEach(() => {
  vi.useFakeTimers()
  answers.length = 0
})

test('a box that comes up while somebody types or clicks is not answered by that', () => {
  ask(1)
  expect(document.activeElement!.textContent).toBe('Cancel')
  for (let presses = 0; presses < 5; presses++) {
    pass(300)
    press(1, 'Import')
  }
  pass(600)
  window.dispatchEvent(new Event('focus'))
  press(1, 'Import')
  expect(answers).toEqual([])

  pass(600)
  press(1, 'Import')
  expect(answers).toEqual([{ id: 1, button: 0, checked: false }])
})

test('a press beside the buttons leaves the keyboard where it is', () => {
  ask(1)
  ;(document.activeElement as HTMLElement).blur()
  pass(600)
  expect(document.activeElement!.textContent).toBe('Cancel')
  key('Enter')
  expect(answers).toEqual([{ id: 1, button: 1, checked: false }])
})

test.each([110, 700])('a name, Tab, a word and Enter, a key every %i ms, agree to nothing', (gap) => {
  ask(1)
  for (const name of [...'robin', 'Tab', ...'horse', 'Enter']) {
    pass(gap)
    key(name)
  }
  expect(answers).not.toContainEqual(expect.objectContaining({ button: 0 }))

  ask(2)
  for (const name of ['Tab', 'Enter']) {
    pass(600)
    key(name)
  }
  expect(answers.at(-1)).toMatchObject({ id: 2, button: 0 })
})

test('the second half of a double click does not answer the box below', () => {
  ask(1)
  ask(2)
  pass(600)
  press(2, 'Cancel')
  press(1, 'Import')
  expect(answers).toEqual([{ id: 2, button: 1, checked: false }])
})
