import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import { createBlocks } from '../blueprints/blocks'
import type { Block } from '../blueprints/records'
import { CONTROLS } from '../controls'
import { dashboardAt } from '../home-automation/dashboard'
import { PROFILES } from '../seed/profiles'
import { createSite, type Site } from '../site'

const open = (profile = PROFILES[0]) => createSite({ profile, seed: 'one', now: Date.now, quiet: true })
const site = open()
beforeEach(() => site.reset())
afterAll(() => site.end())

interface Device {
  id: string
  type: string
  room: string
  available: boolean
  adopted: boolean
  state: Record<string, unknown>
}

async function ask<Answer = { devices: Device[] }>(method: string, path: string, body?: unknown, of: Site = site) {
  const token = of.cluster.tokens.issue(of.cluster.users.all()[0]!)
  const { result } = await of.answer({ method, path: `_system/homeassist/${path}`, body, token, ip: '127.0.0.1' })
  return result as Answer
}
const home = async () => (await ask('GET', 'devices')).devices

it('shows the adopted devices, and the others when asked', async () => {
  const all = (await ask('GET', 'devices?include_unadopted=1')).devices
  expect([(await home()).length, all.length]).toEqual([10, 14])
  expect(new Set((await home()).map(({ room }) => room))).toEqual(new Set(['Warehouse', 'Workshop', 'Office', '']))
  const second = open(PROFILES[1])
  expect(await ask('GET', 'devices', undefined, second)).toEqual({ error: 'HOMEASSIST_NOT_AVAILABLE' })
  second.end()
})

it('lets a light obey, tells everybody, and remembers it', async () => {
  const light = (await home()).find(({ type }) => type === 'light')!
  const heard: { broadcast?: { message: unknown } }[] = []
  const { connection, close } = site.channels.connect((frame) => heard.push(frame))
  connection.channels.add(`homeassistdevices:updates:${light.id}`)
  expect(light.state.power).toBe(false)
  expect(await ask('POST', `devices/${light.id}/command`, { capability: 'power', value: true })).toEqual({})
  const message = { capability: 'power', value: true, changed: true, device: { id: light.id, state: { power: true } } }
  await vi.waitFor(() => expect(heard.at(-1)).toMatchObject({ broadcast: { event: 'homeassist_device', message } }))
  close()
  expect(await ask('GET', `devices/${light.id}`)).toMatchObject({ state: { power: true } })
})

it('sends no command to a device that is away or not adopted', async () => {
  const all = (await ask('GET', 'devices?include_unadopted=1')).devices
  const refusal = (device?: Device) => ask('POST', `devices/${device!.id}/command`, { capability: 'x', value: 1 })
  const away = all.find(({ available, adopted }) => adopted && !available)
  expect(await refusal(away)).toEqual({ error: 'HOMEASSIST_DEVICE_UNREACHABLE' })
  expect(await refusal(all.find(({ adopted }) => !adopted))).toEqual({ error: 'HOMEASSIST_DEVICE_NOT_ADOPTED' })
})

it('has a history as long as it looks through at once, and a meter that only rises', async () => {
  const now = site.cluster.store.seconds()
  type History = { truncated: boolean; buckets: { at: number; max: number; delta: number }[] }
  const history = (id: string, capability: string, days: number, buckets: number) =>
    ask<History>(
      'GET',
      `devices/${id}/history?capability=${capability}&from=${now - days * 86_400}&to=${now}&buckets=${buckets}`,
    )
  const meter = (await home()).find(({ state }) => 'energy_kwh' in state)!
  const week = await history(meter.id, 'energy_kwh', 7, 7)
  expect([week.truncated, week.buckets.length, week.buckets.every(({ delta }) => delta > 1)]).toEqual([false, 7, true])
  expect((await history(meter.id, 'energy_kwh', 30, 30)).truncated).toBe(true)

  CONTROLS.device!(site, { id: meter.id, capability: 'power_watts', value: 9_999 })
  expect((await home()).find(({ id }) => id === meter.id)!.state.power_watts).toBe(9_999)
})

it.each(PROFILES)('reports by itself where there is something to report: %o', (profile) => {
  vi.useFakeTimers()
  const busy = open(profile)
  const heard: object[] = []
  const { connection } = busy.channels.connect((frame) => heard.push(frame))
  connection.channels.add('homeassistdevices:updates:all')
  busy.cluster.traffic.quiet(false)
  vi.advanceTimersByTime(60_000)
  busy.end()
  vi.useRealTimers()
  const reports = heard.filter((frame) => 'broadcast' in frame).length
  expect(reports > 9).toBe(profile.info.flags.has_homeassist)
})

it('makes a dashboard of three blocks that are wired on both sides', async () => {
  const made = await ask<{ open: string; blueprint_guid: string }>('POST', 'dashboard', {
    uri: '/house',
    title: 'House',
  })
  expect(made.open).toBe('http://localhost:8000/house')
  expect(dashboardAt(site.cluster.store, 'house')).toBe('House')
  const all = site.cluster.store.collection<Block>('blueprintactions').all()
  const own = all.filter(({ blueprint_guid }) => blueprint_guid === made.blueprint_guid)
  const ends = (side: 'in_pins' | 'out_pins') =>
    own.flatMap((block) => block[side]!.map(({ in_id }) => in_id)).toSorted()
  expect([own.length, ends('in_pins'), ends('out_pins')]).toEqual([
    3,
    ['connection', 'flow', 'object'],
    ends('in_pins'),
  ])
  const checked = createBlocks(site.cluster).validate(own as never)
  expect([checked.results.flatMap(({ errors }) => errors), checked.graph_errors]).toEqual([[], []])
})
