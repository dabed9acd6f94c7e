// @vitest-environment happy-dom
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Auth } from '#core/session/auth'
import AuthLogin from './AuthLogin.vue'

test.each([
  { window: 'with a saved session, while the cluster thinks', sessions: { a: { hostname: 'a' } }, isShown: false },
  { window: 'without one', sessions: {}, isShown: true },
])('the form shows $window: $isShown', async ({ sessions, isShown }) => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  vi.spyOn(Auth, 'getUser').mockReturnValue(new Promise(() => {}))
  const saved = Object.entries(sessions).map(([host, entry]) => [host, { ...entry, access_token: '1-aaa' }])
  localStorage.setItem('active_sessions', JSON.stringify(Object.fromEntries(saved)))
  history.replaceState(null, '', '/a/home')
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:host/home', component: { template: '' } }],
  })
  await router.push('/a/home')
  const page = document.createElement('div')
  const app = createApp(AuthLogin).use(router)
  onTestFinished(() => {
    app.unmount()
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  app.mount(page)
  await vi.advanceTimersByTimeAsync(3000)
  expect(page.querySelector('form') !== null).toBe(isShown)
  // An operator who waits in vain gets the form.
  await vi.advanceTimersByTimeAsync(3000)
  expect(page.querySelector('form')).not.toBe(null)
  // The next letter begins the name of another cluster.
  const { value, selectionStart, selectionEnd } = page.querySelector('input')!
  expect([value, selectionStart, selectionEnd]).toEqual(['a', 0, 1])
})
