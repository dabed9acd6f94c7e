// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createCellClicks } from './cell-clicks'

test('a click on a value filters the list, a middle click leaves it alone', () => {
  document.body.innerHTML = '<table><tr><td><a class="row-title"></a><b data-filter-field="age">7</b></td></tr></table>'
  const [addSearchToken, goTo, opened] = [vi.fn(), vi.fn(), vi.fn()]
  document.querySelector('a')!.addEventListener('click', opened)
  const hear = createCellClicks({ host: 'h.example', addSearchToken, goTo }) as EventListener
  for (const type of ['click', 'auxclick']) document.body.addEventListener(type, hear)
  const value = document.querySelector('b')!
  value.dispatchEvent(new MouseEvent('auxclick', { button: 1, bubbles: true }))
  expect([addSearchToken, opened].map(({ mock }) => mock.calls)).toEqual([[], []])
  value.click()
  expect(addSearchToken.mock.calls).toEqual([['age', '7']])
})
