// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, nextTick, type App } from 'vue'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { directives } from '#core/keys-and-pointer/directives'
import { eventhub } from '#core/events/eventhub'
import OfflineNotice from './OfflineNotice.vue'

let app: App
const box = document.createElement('div')
const isOpen = () => box.textContent.includes('Connection Lost')

async function hear(
  event: 'site:online' | 'site:offline' | 'site:suppress-offline' | 'site:unsuppress-offline',
  thenWait = 0,
): Promise<void> {
  ClusterSocket.state = event === 'site:online' ? 'open' : 'closed'
  eventhub.emit(event)
  await vi.advanceTimersByTimeAsync(thenWait)
}

beforeEach(() => {
  vi.useFakeTimers()
  ClusterSocket.state = 'open'
  app = createApp(OfflineNotice).directive('keys', directives.keys)
  app.mount(box)
  vi.clearAllTimers() // Vue's own
})
afterEach(() => {
  app.unmount()
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

it('opens once the connection has been away for two seconds, counted from the first loss', async () => {
  await hear('site:offline', 1500)
  await hear('site:offline', 499)
  expect(isOpen()).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  expect(isOpen()).toBe(true)
  await hear('site:online')
  expect(isOpen()).toBe(false)
})

it('says nothing about a short loss', async () => {
  await hear('site:offline', 1900)
  await hear('site:online', 5000)
  expect(isOpen()).toBe(false)
})

it.each(['input', 'textarea'])('tells somebody in an %s without taking the keyboard', async (name) => {
  const told = new Set<unknown>()
  eventhub.on('notifications:open', ({ id }) => void told.add(id))
  eventhub.on('notifications:close', ({ id }) => void told.delete(id))
  const field = document.body.appendChild(document.createElement(name))
  field.focus()
  await hear('site:offline', 9000)
  expect([isOpen(), document.activeElement, told.size]).toEqual([false, field, 1])
  field.remove()
  await vi.advanceTimersByTimeAsync(2000)
  expect([isOpen(), told.size]).toEqual([true, 0])
})

it('stays away while the cluster restarts on purpose, until the next loss', async () => {
  await hear('site:suppress-offline')
  await hear('site:offline', 5000)
  await hear('site:unsuppress-offline', 5000)
  expect(isOpen()).toBe(false)
  await hear('site:offline', 2000)
  expect(isOpen()).toBe(true)
})

it('connects afresh on request', async () => {
  const close = vi.spyOn(ClusterSocket, 'closeConnection').mockImplementation(() => {})
  const connect = vi.spyOn(ClusterSocket, 'createConnection').mockRejectedValue(new Error('NO_ANSWER'))
  await hear('site:offline', 2000)
  const button = box.querySelector<HTMLButtonElement>('.btn-primary')!
  button.click()
  await nextTick()
  expect([close.mock.calls.length, connect.mock.calls.length, button.disabled]).toEqual([1, 1, true])
  await vi.advanceTimersByTimeAsync(1500)
  expect([button.disabled, isOpen()]).toEqual([false, true])
})

it.each([
  ['Escape', () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))],
  ['a button', () => [...box.querySelectorAll('button')].find((one) => one.textContent === 'Work offline')!.click()],
])('%s puts it away', async (_, press) => {
  await hear('site:offline', 2000)
  press()
  await nextTick()
  expect(isOpen()).toBe(false)
})

it('also tells of a connection that was lost before the window was signed in', async () => {
  app.unmount()
  ClusterSocket.state = 'closed'
  app = createApp(OfflineNotice).directive('keys', directives.keys)
  app.mount(box)
  await vi.advanceTimersByTimeAsync(2000)
  expect(isOpen()).toBe(true)
})
