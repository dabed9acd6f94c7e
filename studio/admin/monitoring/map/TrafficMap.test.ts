// @vitest-environment happy-dom
import { ClusterRest } from '#core/cluster/cluster-rest'
import { eventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, nextTick, type App } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import TrafficMap from './TrafficMap.vue'

interface Search {
  bool: { must: Record<string, Record<string, never>>[] }
  fields: string[]
}
let answer: (search: Search) => unknown
const connection = vi.hoisted(() => ({ state: 'open' }))
vi.mock('#core/cluster/cluster-socket', () => ({
  ClusterSocket: Object.assign(connection, {
    request: async (_method: string, _path: string, { body }: { body: Search }) => answer(body),
  }),
}))

const DRAWING = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 4"><path cc="nl"/><path cc="de"/></svg>'

/** The place that a search asks for, as "nl" or "nl/Delft". The page's first search names none. */
const placeOf = ({ bool }: Search) =>
  bool.must.flatMap(({ term }) => Object.values(term ?? {})).join('/') || 'everywhere'
const from = (ip_country: string, times: number) => Array.from({ length: times }, () => ({ ip_country }))
const asked = (uri: string, ip_city = 'Delft') => ({ uri, ip_city })

let app: App
const text = () => document.body.textContent!.replaceAll(/\s+/g, ' ')
const sees = (...parts: string[]) =>
  vi.waitFor(() => expect(parts.filter((part) => !text().includes(part))).toEqual([]))
const press = (name: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent!.includes(name))!.click()

function newPage(): void {
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:any(.*)*', component: {} }] })
  app = createApp(TrafficMap).use(router)
}
beforeEach(() => {
  ClusterRest.customHost = 'localhost'
  vi.stubGlobal('fetch', async () => new Response(DRAWING))
  newPage()
})
afterEach(() => {
  app.unmount()
  history.replaceState(null, '')
  document.body.innerHTML = ''
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
const open = () => app.mount(document.body.appendChild(document.createElement('div')))

test('counts what the log answers, and says when it holds more', async () => {
  const everywhere = [...from('NL', 4), ...from('de', 1), ...from('', 1), ...from('xk', 1)]
  answer = (search) =>
    placeOf(search) === 'everywhere'
      ? { hits: 48_231, results: everywhere }
      : [asked('/1/api/orders?id="7"'), asked('/orders'), asked('/orders'), asked('/1/api/orders?id="7"', 'Zwolle')]
  open()
  await sees('6 requests across 3 countries (the newest 7 of 48.231)', 'NLNetherlands4', 'DEGermany1', 'XKXK1')
  press('Netherlands')
  await sees('Cities in Netherlands', 'Delft375.00%', '/orders4100.00%')
  const link = new URL(document.querySelector<HTMLAnchorElement>('td a')!.href)
  expect(link.searchParams.get('search')).toBe('uri:~/orders')
})

test('no list stands under a country that it does not belong to', async () => {
  let answerLate: (records: unknown) => void = () => {}
  const late = new Promise((resolve) => (answerLate = resolve))
  answer = (search) => {
    if (placeOf(search) === 'everywhere') return [...from('nl', 2), ...from('de', 1), ...from('be', 1)]
    if (placeOf(search) === 'be') throw new Error('INTERNAL_ERROR')
    return placeOf(search) === 'nl' ? late : [asked('/german', 'Bremen')]
  }
  open()
  await sees('Germany')
  press('Netherlands')
  press('Germany')
  await sees('/german', 'Bremen')
  answerLate([asked('/dutch')])
  await late
  press('Belgium')
  await sees('INTERNAL_ERROR')
  expect(text()).not.toMatch(/dutch|german|Bremen|No requests recorded/)
})

test('the way back from the request log leads to the same country and city', async () => {
  answer = (search) => (placeOf(search) === 'everywhere' ? from('nl', 2) : [asked(`/from/${placeOf(search)}`)])
  open()
  await sees('Netherlands')
  press('7d')
  await nextTick()
  await sees('Netherlands')
  press('Netherlands')
  await sees('Cities in')
  press('Delft')
  await sees('/from/nl/Delft')
  app.unmount()
  newPage()
  open()
  await sees('/from/nl/Delft')
  expect(document.querySelector('[aria-checked="true"], [aria-pressed="true"]')?.textContent).toContain('7d')
})

test('a failed count is no quiet month, and leaves the last one of its period', async () => {
  let isFailing = true
  answer = () => {
    if (isFailing) throw new Error('INTERNAL_ERROR')
    return from('nl', 3)
  }
  open()
  await sees('INTERNAL_ERROR')
  expect(text()).not.toMatch(/No country data|0 requests/)
  isFailing = false
  press('30d')
  await sees('3 requests across 1 countries')
  isFailing = true
  press('30d')
  await sees('INTERNAL_ERROR', '3 requests across 1 countries')
  press('7d')
  await vi.waitFor(() => expect(text()).not.toContain('3 requests'))
})

test('says why nothing comes while there is no connection', async () => {
  connection.state = 'closed'
  answer = () => new Promise(() => {})
  open()
  connection.state = 'open'
  await sees('No connection')
  eventhub.emit('connection:state', 'open')
  await vi.waitFor(() => expect(text()).not.toContain('No connection'))
})

test('on the first of January the year has just begun', async () => {
  vi.useFakeTimers({ now: new Date(2027, 0, 1, 9), toFake: ['Date'] })
  const spans: number[] = []
  answer = ({ bool }) => {
    const { gte, lte } = Object.values(bool.must[0]!.range!)[0]!
    spans.push((lte - gte) / 3600)
    return []
  }
  open()
  await sees('Dec 2, 2026 - Jan 1, 2027', 'No country data in recent traffic.')
  press('YTD')
  await sees('Jan 1, 2027 - Jan 1, 2027')
  await vi.waitFor(() => expect(spans).toEqual([30 * 24, 9]))
})
