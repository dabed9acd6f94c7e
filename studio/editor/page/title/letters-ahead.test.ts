// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { keepLetters, takeLetters } from './letters-ahead'

it('letters typed before the name has a field are its beginning, and no shortcuts', () => {
  const shortcut = vi.fn()
  window.addEventListener('keydown', shortcut)
  const type = (key: string, more = {}) => window.dispatchEvent(new KeyboardEvent('keydown', { key, ...more }))
  keepLetters()
  for (const key of ['O', 'r', 'x', 'Backspace', 'd']) type(key)
  expect(shortcut).not.toHaveBeenCalled()
  type('r', { ctrlKey: true })
  expect([takeLetters(), takeLetters()]).toEqual(['Ord', ''])
  type('e')
  expect(shortcut).toHaveBeenCalledTimes(2)
})

it('composed letters, and those that another program types, are kept too, in their place', () => {
  keepLetters()
  const type = (key: string) => window.dispatchEvent(new KeyboardEvent('keydown', { key }))
  type('d')
  type('\0')
  const field = document.activeElement as HTMLTextAreaElement
  field.value = 'é'
  field.dispatchEvent(new CompositionEvent('compositionend'))
  type('j')
  expect(takeLetters()).toBe('déj')
  expect(document.activeElement).toBe(document.body)
})
