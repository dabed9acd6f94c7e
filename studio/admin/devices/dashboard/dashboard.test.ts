// @vitest-environment happy-dom
import { ClusterRest } from '#core/cluster/cluster-rest'
import { afterEach, expect, it, test, vi } from 'vitest'
import { createApp, h, nextTick, shallowRef, type App, type VNode } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { ClusterHome } from '../model/cluster-home'
import { alertGroups } from '../model/devices'
import { deviceFrom, type History } from '../model/records'
import { activityRows, NO_ACTIVITY, pulseOf, rateOf, withReport } from './activity'
import { alarmGroups } from './alarms'
import AttentionList from './AttentionList.vue'
import { rankMeters, readConsumption } from './energy'
import HomeAssistEnergy from './HomeAssistEnergy.vue'

const NOW = 1_800_000_000

/** The activity after some reports, written as "door contact", the newest last. */
const heard = (reports: readonly string[], at = NOW) =>
  reports.reduce((activity, text, i) => {
    const [id = '', capability = ''] = text.split(' ')
    const device = deviceFrom({ id, native_id: id })
    return withReport(activity, { device, capability, value: i, changed: i % 2 === 1, at }, at)
  }, NO_ACTIVITY)

test('reports of one device in a row stand in one row, with the newest value of each', () => {
  const rows = activityRows(
    heard(['shed temperature', 'hall temperature', 'hall humidity', 'hall temperature', 'hall']).events,
  )
  expect(rows).toMatchObject([
    { id: 'hall', updates: 3, changed: true, readings: [{ text: '3.0 °C' }, { text: '2.0 %' }] },
    { id: 'shed', updates: 1, changed: false, readings: [{ text: '0.0 °C' }] },
  ])
  expect(activityRows(heard(['a power', 'b power', 'a power']).events)).toHaveLength(3)
})

test('the feed ends where the pulse goes on', () => {
  const { events, times } = heard(Array.from({ length: 600 }, (_, i) => `${i} power`))
  expect([events.length, events[0]!.id, activityRows(events).length]).toEqual([300, '599', 60])
  expect(rateOf(times, NOW)).toBe('120/min')
  const later = { device: deviceFrom({ id: 'a' }), capability: 'power', value: true, changed: true, at: NOW + 301 }
  expect(withReport({ events, times }, later, later.at).times).toEqual([later.at])
})

it('takes a report whose time no clock can show for one of now', () => {
  const report = { device: deviceFrom({ id: 'a' }), capability: 'power', value: true, changed: true, at: 1e16 }
  expect(withReport(NO_ACTIVITY, report, NOW + 0.5)).toMatchObject({ events: [{ at: NOW }], times: [NOW] })
})

test('each report counts in its ten seconds', () => {
  const bars = pulseOf([NOW - 301, NOW - 300, NOW - 291, NOW, NOW + 10, NOW + 9, NOW - 11, NOW + 20], NOW)
  const drawn = bars.flatMap(({ title, height }, i) => (title === '0 reports' ? [] : [[i, title, height]]))
  expect(drawn).toEqual([
    [0, '2 reports', 67],
    [28, '1 report', 33],
    [29, '3 reports', 100],
  ])
  expect(pulseOf([], NOW)[0]).toEqual({ height: 3, title: '0 reports' })
  expect([0, 4, 5, 8].map((count) => rateOf(Array(count).fill(NOW + 20), NOW))).toEqual([
    'quiet',
    '4 in 5m',
    '1/min',
    '2/min',
  ])
})

const meter = (id: string, power_watts?: number) =>
  deviceFrom({ id, native_id: `0x${id}`, capabilities: ['energy_kwh'], state: { power_watts } })
const history = (delta: number, truncated = false): History =>
  ({ buckets: [{ delta }, {}, { delta }], truncated }) as unknown as History

it('ranks the meters by what they have used', () => {
  const kwh = new Map(Object.entries({ a: 0.1, b: 10, c: 0 }))
  const ranked = rankMeters([meter('a', 3.6), meter('b'), meter('c'), meter('d')], kwh)
  expect(ranked).toMatchObject([
    { name: '0xb', share: 100, watts: null },
    { name: '0xa', share: 2, watts: 3.6 },
  ])
})

it('names a meter whose history failed, and fails when all did', async () => {
  const ask = vi.spyOn(ClusterHome, 'history').mockImplementation(async (id) => {
    if (id === 'gone') throw new Error('HOMEASSIST_DEVICE_UNREACHABLE')
    return history(2, id === 'long')
  })
  expect(await readConsumption(['a', 'gone', 'long'], { seconds: 86_400, buckets: 24 })).toEqual({
    kwh: new Map(Object.entries({ a: 4, long: 4 })),
    missing: ['gone'],
    cut: ['long'],
  })
  const { from, to, buckets } = ask.mock.calls[0]![2]
  expect([to - from, buckets]).toEqual([86_400, 24])
  await expect(readConsumption(['gone'], { seconds: 1, buckets: 1 })).rejects.toThrow('UNREACHABLE')
})

let app: App
afterEach(() => app?.unmount())

function show(render: () => VNode): HTMLElement {
  ClusterRest.customHost = 'localhost'
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:any(.*)*', component: {} }] })
  const root = document.createElement('div')
  app = createApp({ render }).use(router)
  app.mount(root)
  return root
}

it('names every device that sounds an alarm, before those that need new batteries', () => {
  const devices = ['a', 'b', 'c', 'd', 'e'].map((name) => deviceFrom({ id: name, name, state: { water_leak: true } }))
  const quiet = deviceFrom({ id: 'f', name: 'f', state: { water_leak: false, smoke: null, battery: 5 } })
  const alarms = alarmGroups([...devices, quiet])
  const alerts = alertGroups([...devices, quiet])
  const root = show(() => h(AttentionList, { alarms, alerts, all: '/alerts' }))
  const texts = (selector: string) =>
    [...root.querySelectorAll(selector)].map((one) => one.textContent.replace(/\s+/g, ' ').trim())
  expect(texts('b')).toEqual(['5 water leaks', '6 devices not responding', '1 battery under 10%'])
  expect(texts('.names')).toEqual(['a b c d e', 'a b c d and 2 more', 'f'])
})

it('shows what was used in the range that was chosen last, and asks again only for other meters', async () => {
  const answers = new Map<number, (answer: History) => void>()
  const ask = vi
    .spyOn(ClusterHome, 'history')
    .mockImplementation((_, __, { buckets }) => new Promise((resolve) => void answers.set(buckets, resolve)))
  const devices = shallowRef([meter('a')])
  const root = show(() => h(HomeAssistEnergy, { devices: devices.value }))
  const choose = async (label: string) => {
    ;[...root.querySelectorAll('button')].find((one) => one.textContent!.trim() === label)!.click()
    await nextTick()
  }
  const consumed = () => root.querySelector('dd')!.textContent!.trim()

  await choose('7 days')
  await choose('30 days')
  answers.get(30)!(history(15))
  await vi.waitFor(() => expect(consumed()).toBe('30.0 kWh'))
  answers.get(7)!(history(3))
  await choose('30 days')
  devices.value = [meter('a', 12)]
  await nextTick()
  expect([consumed(), ask.mock.calls.length]).toEqual(['30.0 kWh', 3])

  devices.value = [meter('a'), meter('b')]
  await nextTick()
  expect(ask).toHaveBeenCalledTimes(5)
})
