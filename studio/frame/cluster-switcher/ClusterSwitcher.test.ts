// @vitest-environment happy-dom
import { createApp, nextTick, type App } from 'vue'
import { createMemoryHistory, createRouter, type Router } from 'vue-router'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { keyboardHeld } from '#core/window/desktop'
import { eventhub } from '#core/events/eventhub'
import ClusterSwitcher from './ClusterSwitcher.vue'

let app: App
let router: Router
const openCluster = vi.fn(async (_host: string) => true)
const dialog = () => document.querySelector('[role=dialog]')
const selected = () => document.querySelector('[aria-selected=true]')?.textContent
const settled = () => new Promise((resolve) => setTimeout(resolve, 5))

async function press(key: string, more: KeyboardEventInit = {}): Promise<boolean> {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more })
  document.activeElement!.dispatchEvent(event)
  await settled()
  return event.defaultPrevented
}
const shortcut = (key: string, code = '') => press(key, { code, ctrlKey: true, shiftKey: true })
async function type(text: string): Promise<void> {
  const field = document.querySelector('input[role=combobox]') as HTMLInputElement
  field.value = text
  field.dispatchEvent(new Event('input'))
  await nextTick()
}

beforeEach(async () => {
  openCluster.mockClear()
  vi.stubGlobal('kelmDesktop', {
    listClusters: async () => [
      { host: 'b.example', lastSeen: 2, name: 'Plant B' },
      { host: 'c.example', lastSeen: 1 },
    ],
    vaultList: async () => ['a.example', 'b.example', 'c.example'].map((host) => ({ host, username: 'ada' })),
    listOpenClusters: async () => [{ host: 'A.example', title: '' }],
    cacheList: async () => [{ guid: 'g/1', title: 'Intake' }],
    onOpenClustersChanged: () => () => {},
    openCluster,
  })
  ClusterRest.customHost = 'a.example'
  document.body.innerHTML = '<button id="opener">Menu</button><div id="box"></div>'
  document.querySelector<HTMLElement>('#opener')!.focus()
  const page = { render: () => null }
  router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:all(.*)*', component: page }] })
  app = createApp(ClusterSwitcher).use(router)
  app.mount('#box')
})
afterEach(() => {
  app.unmount()
  vi.unstubAllGlobals()
})

it('opens from the keyboard, keeps the keyboard while it stands, and gives the focus back', async () => {
  expect(await shortcut('K')).toBe(true)
  expect([document.activeElement!.tagName, keyboardHeld(), selected()]).toEqual([
    'INPUT',
    true,
    expect.stringContaining('Plant B'),
  ])
  await press('ArrowUp')
  expect(selected()).toContain('Sign in to another cluster')
  await press('Escape')
  await vi.waitFor(() => expect(dialog()).toBeNull())
  expect([document.activeElement!.id, keyboardHeld()]).toEqual(['opener', false])
})

it.each([
  ['Escape', 'does not close what lies below it, too', 0],
  ['F5', 'loads the page anew, as everywhere', 1],
])('%s in the dialog %s', async (key, _, times) => {
  const others = vi.fn()
  window.addEventListener('keydown', others)
  await shortcut('K')
  await press(key)
  window.removeEventListener('keydown', others)
  expect(others).toHaveBeenCalledTimes(times)
})

it('a digit switches without the dialog, and follows the filtered list with it', async () => {
  await shortcut('"', 'Digit2')
  expect([dialog(), openCluster.mock.calls]).toEqual([null, [['c.example']]])
  await shortcut('K')
  await type('c.exa')
  await shortcut('!', 'Digit1')
  expect(openCluster.mock.calls).toEqual([['c.example'], ['c.example']])
})

it('opens a blueprint in place, and offers the typed host for sign-in', async () => {
  await shortcut('K')
  await type('intake')
  await press('Enter')
  expect(router.currentRoute.value.fullPath).toBe('/a.example/blueprints/view/g%2F1')

  const signIn = vi.fn()
  eventhub.on('show-login-keep', signIn)
  await shortcut('K')
  await type('new.example:8000')
  await press('Enter')
  await shortcut('K')
  await type('nothing')
  await press('Enter')
  expect(signIn.mock.calls).toEqual([['new.example:8000'], ['']])
  eventhub.off('show-login-keep', signIn)
})
