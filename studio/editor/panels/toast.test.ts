import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { escapeHtml } from '#components/format/escape-html'
import { createToast, plainText } from './toast'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('the newest notification takes the place of the last, and has its own time', () => {
  const { shown, setNotification } = createToast()
  setNotification({ timeout: 2, body: 'one' })
  vi.advanceTimersByTime(1900)
  setNotification({ timeout: 2, body: 'two', classes: 'top notification-green' })
  vi.advanceTimersByTime(1900)
  expect(shown.value).toMatchObject({ body: 'two', tone: 'green' })
  vi.advanceTimersByTime(200)
  // A third comes while the second slides away.
  setNotification({ id: 'stays', body: 'three' })
  vi.advanceTimersByTime(60_000)
  expect(shown.value?.body).toBe('three')
  setNotification({ body: 'neither time nor id' })
  expect(shown.value?.body).toBe('three')
})

test.each([
  ['<strong>Saved</strong><BR />all of it', 'Saved all of it'],
  ['a &lt;b&gt; &amp; <img src=x onerror=alert(1)>c', 'a <b> & c'],
  [escapeHtml(`Can't read "&lt;"`), `Can't read "&lt;"`],
  [undefined, ''],
])('%s is read as a text', (body, text) => expect(plainText(body)).toBe(text))
