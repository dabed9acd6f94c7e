import { expect, test } from 'vitest'
import { markProductionTitle, setWindowTitle } from './window-title'

test.each([
  [' Home ', ' A.Example ', 'Home · a.example · Kelm Studio'],
  ['', 'a.example', 'a.example · Kelm Studio'],
  [undefined, null, 'Kelm Studio'],
])('%j on %j', (title, host, text) => {
  expect(setWindowTitle(title, host)).toBe(text)
})

test.each([
  ['a.example: A.example · Kelm Studio', 'a.example: A.example (production) · Kelm Studio'],
  ['İşler · a.example · Kelm Studio', 'İşler · a.example (production) · Kelm Studio'],
  ['Home', 'Home'],
])('%s on a production cluster', (title, marked) => {
  expect(markProductionTitle(title, ' A.Example ')).toBe(marked)
  expect(markProductionTitle(marked, 'a.example')).toBe(marked)
  expect(markProductionTitle(title, '')).toBe(title)
})
