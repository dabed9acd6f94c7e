// @vitest-environment happy-dom
import { ClusterRest, NoAnswerError } from '#core/cluster/cluster-rest'
import { eventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, defineComponent, h, ref, useTemplateRef, type App, type Component } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import ClusterUsage from './ClusterUsage.vue'
import { versionAndBuild } from './figures'
import MemoryUsage from './MemoryUsage.vue'
import NodeUsage from './NodeUsage.vue'
import { monthQuery, periodQuery } from './periods'
import { useChartReading } from './use-chart-reading'

// Where the operator's clock is another one than the cluster's, charts name the zone.
vi.stubEnv('TZ', 'UTC')

type Body = { metric: string; from: number; to: number; match_labels?: { host: string } }
type Answer = (body: Body, path: string) => unknown

const answers: Record<string, Answer> = {}
const asked = vi.fn<(path: string, body: Body) => void>()

const socket = vi.hoisted(() => vi.fn(async (_method: string, _path: string): Promise<unknown> => []))
vi.mock('#core/cluster/cluster-socket', () => ({ ClusterSocket: { request: socket } }))

/** Cards are seen when the test says so. */
let watched: { card: Element; see: () => void }[] = []
class Sight {
  constructor(private tell: (entries: object[]) => void) {}
  observe(card: Element): void {
    watched.push({ card, see: () => this.tell([{ isIntersecting: true }]) })
  }
  disconnect(): void {}
}
const seeAll = () => watched.splice(0).forEach(({ see }) => see())
/** Waits until every chart had its turn. */
async function settle(): Promise<void> {
  for (let round = 0; round < 9; round++) await new Promise((resolve) => setTimeout(resolve))
}

let app: App
async function open(page: Component): Promise<void> {
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:any(.*)*', component: {} }] })
  app = createApp(page).use(router)
  app.mount(document.body.appendChild(document.createElement('div')))
  await settle()
}
const text = () => document.body.textContent!.replaceAll(/\s+/g, ' ')
const press = (name: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent!.trim() === name)!.click()

const refuse = (code: string) => () => {
  throw new Error(code)
}
const bucket = (key: number, value: number) => ({
  key,
  key_as_string: `${key}:00`,
  total_sum: { value },
  total_avg: { value },
  total_max: { value },
  total_min: { value },
})
const series = (host: string, values: number[]) => [
  { labels: { host, worker: 'go' }, data: values.map((v, i) => bucket(i, v)) },
]

beforeEach(() => {
  vi.stubGlobal('IntersectionObserver', Sight)
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw))
  watched = []
  asked.mockClear()
  Object.assign(answers, {
    _labels: () => ['a', 'gone'],
    _series: ({ match_labels }: Body) => series(match_labels!.host, [1, 2]),
    _nodes: () => [{ host: 'a', process: 'core', state: 'up' }],
    _stats: () => [bucket(1, 5)],
    _totals: () => ({ total_count: 3 }),
  })
  vi.spyOn(ClusterRest, 'request').mockImplementation(async (_method, path, { body } = {}) => {
    asked(path, body as Body)
    const kind =
      (path === '_system/nodes' && '_nodes') ||
      (path.includes('labels') && '_labels') ||
      (path.includes('series') && '_series') ||
      (path.includes('monthly') && '_totals') ||
      '_stats'
    return answers[kind]!(body as Body, path) as never
  })
})
afterEach(() => {
  app.unmount()
  document.body.innerHTML = ''
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

test('a chart is read when its card is seen, at every whole minute, and afresh after another choice', async () => {
  const start = Date.UTC(2026, 2, 4, 10, 37, 20)
  let now = start
  let timers: { at: number; call: () => void }[] = []
  const clock = {
    now: () => now,
    after(milliseconds: number, call: () => void) {
      const timer = { at: now + milliseconds, call }
      timers.push(timer)
      return () => (timers = timers.filter((one) => one !== timer))
    },
  }
  /** Runs the next timer, so much later or earlier than it was due. */
  async function tick(late = 0): Promise<string> {
    const [timer] = timers.splice(0)
    now = timer!.at + late
    timer!.call()
    await settle()
    return new Date(now).toISOString().slice(11, 19)
  }
  const choice = ref('a')
  const read = vi.fn(async () => choice.value)
  let reading: { value: string | null }
  await open(
    defineComponent(() => {
      reading = useChartReading(read, { card: useTemplateRef('card'), choice: () => choice.value, every: 60, clock })
      return () => h('div', { ref: 'card' })
    }),
  )
  choice.value = 'b'
  await settle()
  expect(read).not.toHaveBeenCalled()
  seeAll()
  await settle()
  expect([reading!.value, read.mock.calls.length]).toEqual(['b', 1])
  expect([await tick(), await tick(-2), await tick(), await tick(200_000), await tick()]).toEqual(
    // A little early, then after a long sleep.
    ['10:38:00', '10:38:59', '10:40:00', '10:44:20', '10:45:00'],
  )
  expect(read).toHaveBeenCalledTimes(6)

  let give: (answer: string) => void = () => {}
  read.mockReturnValueOnce(new Promise((resolve) => (give = resolve)))
  choice.value = 'slow'
  await settle()
  expect(reading!.value).toBeNull()
  choice.value = 'c'
  await settle()
  give('slow')
  await settle()
  expect(reading!.value).toBe('c')
  app.unmount()
  expect(timers).toEqual([])
})

test('nodes that are gone have charts only when asked for; they load when they come into view', async () => {
  await open(NodeUsage)
  expect(text()).toContain('1 node')
  const hidden = () => watched.filter(({ card }) => (card as HTMLElement).style.display === 'none').length
  expect([watched.length, hidden()]).toEqual([8, 4])
  document.querySelector<HTMLInputElement>('input[type=checkbox]')!.click()
  await settle()
  expect(hidden()).toBe(0)
})

test('a chart that could not be read never says that there is nothing', async () => {
  answers._series = ({ metric }) => (metric === 'cpu_load' ? refuse('INTERNAL_ERROR')() : [])
  await open(NodeUsage)
  seeAll()
  await settle()
  expect(text()).toContain('Could not be read')
  expect(text()).toContain('No memory data available')
  expect(text()).not.toContain('No CPU data available')

  answers._series = ({ match_labels }) => series(match_labels!.host, [7])
  press('Try again')
  await settle()
  expect(document.querySelectorAll('.chart')).toHaveLength(1)
})

test('a screen reader reads the newest values of a chart, and others with the arrow keys', async () => {
  await open(NodeUsage)
  seeAll()
  await settle()
  const chart = document.querySelector('[role=slider]')!
  expect(chart.getAttribute('aria-label')).toBe('CPU Usage of a, last 45 minutes')
  const press = async (key: string) => {
    chart.dispatchEvent(new KeyboardEvent('keydown', { key }))
    await settle()
    return chart.getAttribute('aria-valuetext')
  }
  expect([await press('Escape'), await press('Home'), await press('ArrowRight')]).toEqual([
    '1:00, go 2%',
    '0:00, go 1%',
    '1:00, go 2%',
  ])
})

test('without an answer about nodes the charts still stand, and the page says what is missing', async () => {
  answers._nodes = () => {
    throw new NoAnswerError()
  }
  await open(NodeUsage)
  expect(text()).toContain("Couldn't load the nodes")
  expect(text()).not.toContain('No nodes available')
  expect(watched).toHaveLength(8)
})

test('the memory page shows the last choice, and keeps the first reason why something is missing', async () => {
  answers._labels = ({ metric }) => (metric === 'cpu_load' ? ['a', 'b'] : [])
  await open(MemoryUsage)
  expect([...document.querySelectorAll('option')].map((option) => option.textContent)).toEqual(['a', 'b'])
  answers._series = refuse('NOT_AVAILABLE_ON_THIS_STORAGE_ENGINE')
  seeAll()
  await settle()
  expect(text()).toContain('Memory statistics need Elasticsearch')
  expect(text()).not.toContain('No memory data available')
  answers._series = refuse('INSUFFICIENT_PERMISSIONS')
  press('Last 45 minutes')
  await settle()
  expect(text()).toContain('Memory statistics need Elasticsearch')
  expect(asked.mock.lastCall).toMatchObject([
    '_system/cluster_stats_series/minute',
    { metric: 'memory_cache_bytes', key_format: 'HH:mm', match_labels: { worker: 'go', host: 'a' } },
  ])
})

test('another period reads the charts again that were seen, and no other', async () => {
  await open(ClusterUsage)
  expect(text()).toContain('3 last month')
  const charts = () => asked.mock.calls.filter(([path]) => /stats\/(hour|day)$/.test(path))
  watched.slice(0, 2).forEach(({ see }) => see())
  await settle()
  press('7d')
  await settle()
  const days = charts().map(([path, { metric, from, to }]) => [metric, path.split('/').at(-1), (to - from) / 3600])
  expect(days).toEqual([
    ['total_traffic_kb', 'day', 30 * 24],
    ['http_requests_time_ms', 'hour', 30],
    ['total_traffic_kb', 'day', 7 * 24],
    ['http_requests_time_ms', 'hour', 7],
  ])
})

test('blocks that could not be read say nothing of the statistics', async () => {
  socket.mockImplementation(async (_, path) => {
    if (path.endsWith('get_multiple')) throw new Error('INTERNAL_ERROR')
    return path.includes('cluster_stats_data') ? [{ count: 3, labels: { action_guid: 'a' } }] : []
  })
  await open(ClusterUsage)
  seeAll()
  await settle()
  socket.mockImplementation(async () => [])
  expect(text()).toContain("Couldn't load the automations")
  expect(text()).not.toContain('Usage statistics could not be read')
})

test.each([
  ['20.4.1-9f3c1a7be20d4488-x', '20.4.1', '9f3c1a7be20d'],
  ['20.4.1', '20.4.1', '-'],
  [undefined, '-', '-'],
])('version and build of %s', (current, version, build) => expect(versionAndBuild(current)).toEqual({ version, build }))

test('months are those of the calendar, and on its first day the year has that day', () => {
  const january = new Date('2027-01-01T12:00:00Z')
  const ends = [0, 1].map((before) => monthQuery('automations', before, january))
  expect(ends.map(({ from, to }) => [from, to].map((at) => new Date(at * 1000).toISOString()))).toEqual([
    ['2027-01-01T00:00:00.000Z', '2027-01-31T23:59:59.000Z'],
    ['2026-12-01T00:00:00.000Z', '2026-12-31T23:59:59.000Z'],
  ])
  vi.useFakeTimers({ now: january })
  const { from, to } = periodQuery('http_requests', 'day', 'ytd')
  expect([from * 1000, to * 1000]).toEqual([Date.UTC(2027, 0), january.getTime()])
  vi.useRealTimers()
})

test('the figures of a new month have its name, though the page was opened in the last one', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-31T23:50:00Z') })
  await open(ClusterUsage)
  expect(text()).toContain('Automations December')
  vi.setSystemTime(new Date('2027-01-01T07:00:00Z'))
  eventhub.emit('site:online')
  await settle()
  expect(text()).toContain('Automations January')
  vi.useRealTimers()
})

test('the keyboard passes no chart because it was not read yet', async () => {
  await open(ClusterUsage)
  const cards = [...document.querySelectorAll('.charts > section')]
  expect(cards.filter((card) => card.querySelector('[tabindex="0"]'))).toHaveLength(19)
})
