// @vitest-environment happy-dom
import { createApp, nextTick, type App, type Component } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { version as running } from '../../../package.json'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { eventhub } from '#core/events/eventhub'
import { changelog } from './changelog'
import ReleasePopup from './ReleasePopup.vue'
import { WhatsNewStore } from './whats-new-store'
import WhatsNew from './WhatsNew.vue'

let app: App | undefined
const mount = (component: Component) => {
  app = createApp(component)
  app.mount(document.body.appendChild(document.createElement('div')))
}
const button = (label: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent.includes(label))!
const title = () => document.querySelector('h2')?.textContent

beforeEach(() => localStorage.clear())
afterEach(() => {
  app?.unmount()
  document.body.replaceChildren()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('the newest notes are about the version in package.json', () => expect(changelog[0]!.version).toBe(running))

test('notes show once after an update, never on a first run, and always on request', async () => {
  const start = async (version: string) => {
    app?.unmount()
    vi.stubGlobal('kelmDesktop', { getAppVersion: async () => version })
    mount(WhatsNew)
    await new Promise((resolve) => setTimeout(resolve))
    return title()
  }
  expect(await start('3.2.0')).toBeUndefined()
  expect(await start('3.3.0')).toBe("What's new in 3.3.0")
  button('Got it').click()
  expect([await start('3.3.0'), await start('9.0.0')]).toEqual([undefined, undefined])
  expect(WhatsNewStore.seenVersion()).toBe('9.0.0')
  eventhub.emit('whatsnew:open')
  await nextTick()
  expect(title()).toBe(`What's new in ${changelog[0]!.version}`)
})

test('a page older than its server reloads after a minute; three times that can be put off', async () => {
  vi.useFakeTimers()
  const reload = vi.fn()
  vi.stubGlobal('location', { hostname: 'studio.example', reload })
  vi.stubGlobal('buildhash', 'old')
  const deployed = vi.spyOn(ClusterRest, 'getLocalVersion').mockRejectedValueOnce(new Error('offline'))
  deployed.mockResolvedValueOnce({ version: 'old' }).mockResolvedValue({ version: 'new' })
  mount(ReleasePopup)
  await vi.advanceTimersByTimeAsync(300_000)
  expect(title()).toBeUndefined()
  for (const _ of [1, 2, 3]) {
    await vi.advanceTimersByTimeAsync(300_000)
    expect(title()).toBe('New version released')
    button('Postpone').click()
    await nextTick()
    expect(title()).toBeUndefined()
  }
  await vi.advanceTimersByTimeAsync(300_000)
  expect([button('Postpone').disabled, reload.mock.calls.length]).toEqual([true, 0])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(reload).toHaveBeenCalledOnce()
})
