import { expect, test } from 'vitest'
import { ensureStorage } from './window-storage'

test('a window that may store nothing remembers by itself; another keeps its storage', () => {
  const sessionStorage = { length: 0 } as Storage
  const page = { sessionStorage } as Window
  Object.defineProperty(page, 'localStorage', {
    configurable: true,
    get() {
      throw new DOMException('Access is denied for this document.', 'SecurityError')
    },
  })
  ensureStorage(page)
  expect(page.sessionStorage).toBe(sessionStorage)
  const { localStorage } = page
  localStorage.setItem('a', 1 as never)
  localStorage.b ??= '2'
  expect([localStorage.getItem('a'), localStorage.getItem('b'), localStorage.getItem('c')]).toEqual(['1', '2', null])
  localStorage.removeItem('a')
  expect([localStorage.length, localStorage.key(0), Object.keys(localStorage)]).toEqual([1, 'b', ['b']])
})
