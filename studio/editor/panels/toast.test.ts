import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createEventhub } from '#core/eventhub'
import { html } from '#core/html'
import { createNotify } from '#core/notify'
import { createToast } from './toast'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('the newest notification takes the place of the last, and has its own time', () => {
  const { shown, setNotification } = createToast()
  setNotification({ timeout: 2, body: html`one` })
  vi.advanceTimersByTime(1900)
  setNotification({ timeout: 2, body: html`two`, classes: 'top notification-green' })
  vi.advanceTimersByTime(1900)
  expect(shown.value).toMatchObject({ body: 'two', tone: 'green' })
  vi.advanceTimersByTime(200)
  // A third comes while the second slides away.
  setNotification({ id: 'stays', body: html`three` })
  vi.advanceTimersByTime(60_000)
  expect(shown.value?.body).toBe('three')
  setNotification({ body: html`neither time nor id` })
  expect(shown.value?.body).toBe('three')
})

test('a notice says exactly what it was told, on one line', () => {
  const { shown, setNotification } = createToast()
  const hub = createEventhub()
  hub.on('notifications:open', setNotification)
  createNotify(hub)({ title: 'Not taken: "<5>"', text: `&lt;5&gt; isn't <b>5</b>`, tone: 'yellow' })
  expect(shown.value).toMatchObject({ body: `Not taken: "<5>" &lt;5&gt; isn't <b>5</b>`, tone: 'yellow' })
})
