import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createEventhub } from '#core/events/eventhub'
import { html } from '#core/text/html'
import { createNotify } from '#core/notices/notify'
import { createToasts } from './toast'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('notifications push nobody away: each stands for its own time, the same again only once', () => {
  const { shown, setNotification } = createToasts()
  const texts = () => shown.value.map(({ body }) => body).join(' ')
  setNotification({ timeout: 2, body: html`one` })
  vi.advanceTimersByTime(1900)
  setNotification({ timeout: 2, body: html`two`, classes: 'top notification-green' })
  setNotification({ id: 'stays', body: html`three` })
  expect([texts(), shown.value[1]!.tone]).toEqual(['one two three', 'green'])
  vi.advanceTimersByTime(200)
  setNotification({ timeout: 2, body: html`two` })
  expect(texts()).toBe('three two')
  vi.advanceTimersByTime(1900)
  expect(texts()).toBe('three two')
  vi.advanceTimersByTime(60_000)
  setNotification({ body: html`neither time nor id` })
  setNotification({ id: 'stays', body: html`four` })
  expect(texts()).toBe('four')
})

test('a notice says exactly what it was told, on one line', () => {
  const { shown, setNotification } = createToasts()
  const hub = createEventhub()
  hub.on('notifications:open', setNotification)
  createNotify(hub)({ title: 'Not taken: "<5>"', text: `&lt;5&gt; isn't <b>5</b>`, tone: 'yellow' })
  expect(shown.value[0]).toMatchObject({
    body: `Not taken: "<5>" &lt;5&gt; isn't <b>5</b>`,
    title: 'Not taken: "<5>"',
    tone: 'yellow',
  })
})
