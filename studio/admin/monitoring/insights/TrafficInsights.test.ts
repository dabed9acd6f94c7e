// @vitest-environment happy-dom
import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { eventhub } from '#core/events/eventhub'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { createApp, type App } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import TrafficInsights from './TrafficInsights.vue'

let app: App
afterEach(() => {
  app.unmount()
  vi.useRealTimers()
})

function openPage(): HTMLElement {
  const page = document.body.appendChild(document.createElement('div'))
  app = createApp(TrafficInsights)
  app.use(createRouter({ history: createMemoryHistory(), routes: [{ path: '/:any(.*)*', component: {} }] })).mount(page)
  return page
}

test('what stands below the chart stays where it is when a late answer comes', async () => {
  ClusterRest.customHost = 'localhost'
  const created = Math.floor(Date.now() / 1000) - 60
  let answer: (found: object) => void = () => {}
  vi.spyOn(ClusterSocket, 'request').mockReturnValue(new Promise((resolve) => (answer = resolve)) as never)
  const page = openPage()
  const parts = () =>
    [...page.querySelector('.body')!.children].map(({ tagName, className }) => `${tagName}.${className}`)
  const before = parts()
  await vi.waitFor(() => expect(page.querySelector('.card')!.textContent).toContain('Loading…'))
  answer({ hits: 5000, results: [{ uri: '/orders', status_code: 200, _meta: { created } }] })
  await vi.waitFor(() => expect(page.textContent).toContain('newest 1 of 5,000'))
  expect(parts()).toEqual(before)
})

test('after a night without a connection the last day is the day until now', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-30T22:10:00Z') })
  const request = vi.spyOn(ClusterSocket, 'request').mockResolvedValue({ hits: 0, results: [] })
  const page = openPage()
  await vi.waitFor(() => expect(page.textContent).toContain('0 endpoints'))
  expect(page.textContent).toContain('Dec 29, 10pm (UTC) - Dec 30, 10pm (UTC)')

  const morning = new Date('2026-12-31T08:10:00Z')
  vi.setSystemTime(morning)
  eventhub.emit('site:online')
  await vi.waitFor(() => expect(page.textContent).toContain('Dec 30, 8am (UTC) - Dec 31, 8am (UTC)'))
  const end = morning.getTime() / 1000
  const must = [{ range: { '_meta.created': { gte: end - 86_400, lte: end } } }]
  expect(request).toHaveBeenLastCalledWith('POST', 'apihistory/search', {
    body: expect.objectContaining({ bool: { must } }),
  })
})

test.each([
  ['Asia/Kolkata', 'Times in UTC+5:30'],
  ['Etc/UTC', 'Total'],
])('in %s the bars below a range in UTC begin with "%s"', async (zone, text) => {
  vi.stubEnv('TZ', zone)
  onTestFinished(() => void vi.unstubAllEnvs())
  const results = [{ uri: '/orders', status_code: 200, _meta: { created: Math.floor(Date.now() / 1000) - 60 } }]
  vi.spyOn(ClusterSocket, 'request').mockResolvedValue({ hits: 1, results })
  const page = openPage()
  await vi.waitFor(() => expect(page.querySelector('.card header span')?.textContent).toContain(text))
})
