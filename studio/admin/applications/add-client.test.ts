// @vitest-environment happy-dom
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h, type Component } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import ApplicationAddClient from './ApplicationAddClient.vue'

test('a secret that comes while the next page is loading is told of, as nobody has seen it', async () => {
  ClusterRest.customHost = 'h'
  let answer = (_client: never) => {}
  vi.spyOn(ClusterSocket, 'request').mockReturnValue(new Promise((resolve) => (answer = resolve)))
  let load = (_list: Component) => {}
  const list = vi.fn(() => new Promise<Component>((resolve) => (load = resolve)))
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/', component: ApplicationAddClient },
      { path: '/:all(.*)', component: list },
    ],
  })
  await router.push('/')
  const app = createApp({ render: () => h(RouterView) }).use(router)
  const page = document.body.appendChild(document.createElement('div'))
  app.mount(page)
  const told = vi.fn()
  eventhub.on('notifications:open', told)
  onTestFinished(() => {
    eventhub.off('notifications:open', told)
    app.unmount()
  })
  const button = (name: string) =>
    vi.waitFor(() => {
      const found = [...page.querySelectorAll('button')].find(({ textContent }) => textContent!.trim() === name)
      expect(found).toBeDefined()
      return found!
    })
  ;(await button('Add client')).click()
  ;(await button('Cancel')).click()
  await vi.waitFor(() => expect(list).toHaveBeenCalled())
  answer({ name: 'Labels', client_secret: 'abc', _meta: { guid: 'a' } } as never)
  await vi.waitFor(() => expect(page.textContent).toContain('save the client secret'))
  load({ render: () => 'All clients' })
  await vi.waitFor(() => expect(page.textContent).toContain('All clients'))
  expect(told.mock.calls.map(([{ body }]) => String(body))).toEqual([expect.stringContaining('Nobody has seen')])
})
