// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest'
import { createFirstFocus } from './first-focus'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('the value of a new block takes the keyboard, however late the frame that brings it', () => {
  vi.useFakeTimers()
  let draw = () => {}
  vi.stubGlobal('requestAnimationFrame', (next: () => void) => void (draw = next))
  document.body.innerHTML = ''
  const { focusFieldAtAction, isLooking } = createFirstFocus()
  focusFieldAtAction('a')
  vi.advanceTimersByTime(20_000)
  expect(isLooking()).toBe(true)
  document.body.innerHTML = '<input id="input-a" />'
  draw()
  expect(document.activeElement!.id).toBe('input-a')
  expect(isLooking()).toBe(false)
})
