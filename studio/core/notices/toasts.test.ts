// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, nextTick, type App } from 'vue'
import { eventhub } from '../events/eventhub'
import { html } from '../text/html'
import NotificationMessages from '../../frame/notices/NotificationMessages.vue'
import type { NotificationRequest } from './toasts'

let app: App
const box = document.createElement('div')

async function open({ body, ...request }: Omit<NotificationRequest, 'body'> & { body?: string }): Promise<void> {
  eventhub.emit('notifications:open', { ...request, body: html`${body}` })
  await nextTick()
}
async function close(request: { id?: string }): Promise<void> {
  eventhub.emit('notifications:close', request)
  await nextTick()
}
/** The name of each place, followed by the texts of its toasts. */
const shown = () =>
  Array.from(box.querySelectorAll('.notifications'), (place) => [
    place.className,
    ...Array.from(place.children, (toast) => toast.textContent),
  ])

beforeEach(() => {
  vi.useFakeTimers()
  app = createApp(NotificationMessages)
  app.mount(box)
  vi.clearAllTimers() // Vue's own
})
afterEach(() => {
  app.unmount()
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

it('ignores a request that nothing would ever take away', async () => {
  await open({ body: 'for ever' })
  await open({ body: 'for ever', id: 0, timeout: 0 })
  expect(shown()).toEqual([])
})

it('takes a toast away after its time', async () => {
  await open({ timeout: 4, body: 'short' })
  expect(shown()).toEqual([['notifications top center', 'short']])
  await vi.advanceTimersByTimeAsync(4000)
  expect(shown()).toEqual([])
})

it('places toasts by their classes, counted ones before named ones', async () => {
  await open({ id: 'n', body: 'named', classes: 'notification-red my-bottom is-center' })
  await open({ timeout: 9, body: 'first', classes: 'bottom center' })
  await open({ timeout: 9, body: 'second', classes: 'bottom center' })
  expect(shown()).toEqual([['notifications bottom center', 'first', 'second', 'named']])
  expect(box.querySelector('.notification-red')!.className).toBe('notification notification-red my-bottom is-center')
})

it('replaces a toast of the same name, and closes it wherever it stands', async () => {
  await open({ id: 'x', body: 'old' })
  await open({ id: 'x', body: 'new' })
  await open({ id: 'x', body: 'elsewhere', classes: 'left' })
  expect(shown()).toEqual([
    ['notifications top left', 'elsewhere'],
    ['notifications top center', 'new'],
  ])
  await close({})
  expect(shown()).toHaveLength(2)
  await close({ id: 'x' })
  expect(shown()).toEqual([])
})

it('hands a press on', async () => {
  const click = vi.fn()
  await open({ id: 'x', click })
  const toast = box.querySelector<HTMLElement>('.notification')!
  toast.click()
  expect(toast.className).toBe('notification pointer')
  expect(click).toHaveBeenCalledWith(expect.any(Event))
})
