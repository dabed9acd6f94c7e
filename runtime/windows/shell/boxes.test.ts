// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { shellBoxes } from './boxes'

const answers: unknown[] = []
const boxes = shellBoxes((_, data) => answers.push(data), { keepFocus: () => () => {} })
const ask = (id: number) =>
  boxes.ask({ id, kind: 'question', message: `Import ${id}?`, buttons: ['Import', 'Cancel'], cancelId: 1 })
const press = (id: number, text: string) => {
  const box = [...document.querySelectorAll('dialog')].find((dialog) => dialog.textContent.includes(`Import ${id}?`))!
  ;[...box.querySelectorAll('button')].find(({ textContent }) => textContent === text)!.click()
}
const pass = (ms: number) => void vi.advanceTimersByTime(ms)

beforeEach(() => {
  vi.useFakeTimers()
  answers.length = 0
})

test('a box that comes up under busy hands is not answered by them', () => {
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

test('the second half of a double click does not answer the box below', () => {
  ask(1)
  ask(2)
  pass(600)
  press(2, 'Cancel')
  press(1, 'Import')
  expect(answers).toEqual([{ id: 2, button: 1, checked: false }])
})
