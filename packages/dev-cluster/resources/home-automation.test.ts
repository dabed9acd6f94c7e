import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import { createBlocks } from '../blueprints/blocks'
import type { Block } from '../blueprints/records'
import { CONTROLS } from '../controls'
import { dashboardAt } from '../home-automation/dashboard'
import { PROFILES } from '../seed/profiles'
import { createSite, type Site } from '../site'

/** A Wednesday at work. */
const START = new Date(2026, 2, 4, 11).getTime()
let now = START
const open = (profile = PROFILES[0]) => createSite({ profile, seed: 'one', now: () => now, quiet: true })
const site = open()
beforeEach(() => {
  now = START
  site.reset()
})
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
  expect(new Set((await home()).map(({ room }) => room))).toEqual(
    new Set(['Loading dock', 'Cold store', 'Packing hall', '']),
  )
  const second = open(PROFILES[1])
  expect(await ask('GET', 'devices', undefined, second)).toEqual({ error: 'HOMEASSIST_NOT_AVAILABLE' })
  second.end()
})

it('lets a light obey, tells everybody, and remembers it', async () => {
  const light = (await home()).find(({ type }) => type === 'light')!
  const heard: { broadcast?: { message: unknown } }[] = []
  const { connection, close } = site.channels.connect((frame) => heard.push(frame))
  connection.channels.add(`homeassistdevices:updates:${light.id}`)
  expect(light.state.power).toBe(true)
  expect(await ask('POST', `devices/${light.id}/command`, { capability: 'power', value: false })).toEqual({})
  const message = {
    capability: 'power',
    value: false,
    changed: true,
    device: { id: light.id, state: { power: false } },
  }
  await vi.waitFor(() => expect(heard.at(-1)).toMatchObject({ broadcast: { event: 'homeassist_device', message } }))
  close()
  expect(await ask('GET', `devices/${light.id}`)).toMatchObject({ state: { power: false } })
})

it('sends no command to a device that is away or not adopted', async () => {
  const all = (await ask('GET', 'devices?include_unadopted=1')).devices
  const refusal = (device?: Device) => ask('POST', `devices/${device!.id}/command`, { capability: 'x', value: 1 })
  const away = all.find(({ available, adopted }) => adopted && !available)
  expect(await refusal(away)).toEqual({ error: 'HOMEASSIST_DEVICE_UNREACHABLE' })
  expect(await refusal(all.find(({ adopted }) => !adopted))).toEqual({ error: 'HOMEASSIST_DEVICE_NOT_ADOPTED' })
})

const DAY = 86_400
async function history(id: string, capability: string, seconds: number, buckets: number) {
  const to = now / 1000
  const window = `capability=${capability}&from=${to - seconds}&to=${to}&buckets=${buckets}`
  type History = { truncated: boolean; buckets: { at: number; avg: number; max: number; delta: number }[] }
  return ask<History>('GET', `devices/${encodeURIComponent(id)}/history?${window}`)
}
const withState = async (capability: string) => (await home()).find(({ state }) => capability in state)!

it('draws curves that end where the device stands', async () => {
  const { id, state } = await withState('temperature')
  expect((await history(id, 'battery', 60, 60)).buckets).toEqual([]) // it has not changed within that minute
  const day = await history(id, 'temperature', DAY, 96)
  expect(day.buckets.length).toBe(96)
  expect(Math.abs(day.buckets.at(-1)!.avg - Number(state.temperature))).toBeLessThan(1)
  const away = (await home()).find(({ available }) => !available)!
  expect((await history(away.id, 'battery', 30 * DAY, 30)).buckets.length).toBe(28)
})

it('has meters that rise by what is drawn, and stand still while the plug is off', async () => {
  const { id } = await withState('energy_kwh')
  const play = (capability: string, value: unknown) => CONTROLS.device!(site, { id, capability, value })
  play('power_watts', 1500)
  now += 3_600_000
  play('power', false)
  expect((await ask<Device>('GET', `devices/${id}`)).state).toMatchObject({ power: false, power_watts: 0 })
  now += 3_600_000
  const hours = await history(id, 'energy_kwh', 7200, 2)
  expect(hours.buckets.map(({ delta }) => Number(delta.toFixed(2)))).toEqual([1.5, 0])

  const week = await history(id, 'energy_kwh', 7 * DAY, 7)
  expect(week.buckets.every(({ delta }) => delta >= 0)).toBe(true)
  expect((await history(id, 'power_watts', 30 * DAY, 120)).truncated).toBe(true)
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
