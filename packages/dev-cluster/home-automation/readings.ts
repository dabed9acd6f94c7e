// What devices measure. It is worked out from device, capability and time, and from what each was told to be: so the
// state, the reports and the history agree. The seed is in the ids of the devices.

import { DAY, HOUR, MINUTE } from '../store'
import { CAPABILITIES } from './capabilities'

export type Value = boolean | number | string

export interface Device {
  id: string
  native_id: string
  name: string
  room: string
  /** "operator", or the adapter whose hub named the room. */
  room_source: string
  adapter: string
  manufacturer: string
  model: string
  type: string
  capabilities: string[]
  available: boolean
  adopted: boolean
  profile: string
  /** What happens around it, see `HABITS`; one that is "asleep" says nothing by itself. */
  habit: string
  /** When it got its battery. */
  new_battery: number
  /** The time from which the device measures, in seconds. */
  since: number
  /** When each capability was last reported. Until then the cluster knows no value of it. */
  heard: Readonly<Record<string, number>>
  /** The values that the device was told to take, the oldest first. */
  told: readonly { capability: string; value: Value; at: number }[]
}

/** How long one percent of a battery lasts. */
export const BATTERY_PERCENT = 10 * DAY

/** A number from 0 to 1 that is always the same for the same text and time. */
function noise(by: string, slot: number): number {
  let hash = Math.floor(slot) | 0
  for (let i = 0; i < by.length; i++) hash = Math.imul(hash ^ by.charCodeAt(i), 0x01000193)
  hash = Math.imul(hash ^ (hash >>> 16), 0x85ebca6b)
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35)
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32
}

/** Whether people are at work, by this machine's clock, as everywhere in the cluster. */
function isWorkTime(at: number): boolean {
  const time = new Date(at * 1000)
  return time.getDay() % 6 > 0 && time.getHours() >= 7 && time.getHours() < 18
}
const hourOf = (at: number) => new Date(at * 1000).getHours()

/** The warmth of the time of day, from 0 at night to 1 in the afternoon. */
const warmth = (at: number) => (1 - Math.cos((2 * Math.PI * (hourOf(at) - 3 + (at % HOUR) / HOUR)) / 24)) / 2
/** The length of a motor's turn. The motor runs for the first part of it. */
const TURN = 40 * MINUTE
const RUNNING = 0.6
const turnOf = (at: number) => (at % TURN) / TURN

type Reading = (at: number, by: string) => Value

/** Readings that depend on where a device is, or on what is plugged into it. */
const HABITS: Readonly<Record<string, Readonly<Record<string, Reading>>>> = {
  /** A compressor keeps the cold store at 4 °C: it cools while it runs. */
  cold: {
    temperature: (at) => {
      const turn = turnOf(at)
      return 4 + (turn < RUNNING ? 0.5 - turn / RUNNING : (turn - RUNNING) / (1 - RUNNING) - 0.5)
    },
    humidity: (at, by) => 80 + 4 * noise(by, at / (20 * MINUTE)),
  },
  compressor: { power_watts: (at, by) => (turnOf(at) < RUNNING ? 1_760 + 120 * noise(by, at / SLOT) : 12) },
  /** Forklifts are charged after work, the last hours with less and less. */
  charger: {
    power_watts(at, by) {
      const hours = (hourOf(at) + 24 - 18) % 24
      const day = new Date((at - hours * HOUR) * 1000).getDay()
      return day % 6 > 0 && hours < 8 ? (hours < 5 ? 1_460 : 1_460 / (hours - 3)) + 30 * noise(by, at / SLOT) : 4
    },
  },
}

const USUAL: Readonly<Record<string, Reading>> = {
  occupancy: (at, by) => isWorkTime(at) && noise(by, at / (5 * MINUTE)) < 0.6,
  contact: (at, by) => isWorkTime(at) && noise(by, at / (3 * MINUTE)) < 0.2,
  water_leak: () => false,
  /** Lamps burn while somebody works; what is plugged in stays on. */
  power: (at) => isWorkTime(at),
  brightness: (at) => (hourOf(at) < 12 ? 80 : 60),
  color_temp: () => 4000,
  color_hex: () => '#ffd8a8',
  target_temperature: () => 20,
  hvac_mode: () => 'heat',
  temperature: (at, by) => 17 + 3 * warmth(at) + 0.4 * noise(by, at / (10 * MINUTE)),
  humidity: (at, by) => 44 + 8 * warmth(at) + 3 * noise(by, at / (10 * MINUTE)),
  illuminance: (at, by) => 900 * warmth(at) ** 2 + 20 * noise(by, at / (5 * MINUTE)),
  press: (at, by) => Number(isWorkTime(at) && noise(by, at / (10 * MINUTE)) < 0.15),
  link_quality: (at, by) => 90 + 60 * noise(by, at / (10 * MINUTE)),
}

/** A device's reading while nobody told it otherwise. */
function naturally(device: Device, capability: string, at: number): Value | undefined {
  if (capability === 'power' && device.type === 'switch') return true
  if (capability === 'battery') return 100 - (at - device.new_battery) / BATTERY_PERCENT
  return (HABITS[device.habit]?.[capability] ?? USUAL[capability])?.(at, `${device.id}/${capability}`)
}

const lastTold = ({ told }: Device, capability: string, at: number) =>
  told.findLast((one) => one.capability === capability && one.at <= at)

export function readingOf(device: Device, capability: string, at: number): Value | undefined {
  if (capability === 'energy_kwh') return rounded(energyOf(device, at), 3)
  if (capability === 'power_watts' && readingOf(device, 'power', at) === false) return 0
  const told = lastTold(device, capability, at)
  if (told) return told.value
  const value = naturally(device, capability, at)
  return typeof value === 'number' ? rounded(value, CAPABILITIES[capability]?.decimals ?? 1) : value
}

const rounded = (value: number, decimals: number) => Number(value.toFixed(decimals))

const SLOT = 5 * MINUTE
const days = new Map<string, number>()

/** The watt seconds that a device would have used from its first day until then, if nobody had touched it. */
function usedBy(device: Device, at: number): number {
  const usual = (from: number) => Number(naturally(device, 'power_watts', from) ?? 0)
  const today = Math.floor(at / DAY)
  let used = 0
  for (let day = Math.floor(device.since / DAY); day < today; day++) {
    const key = `${device.id} ${day}`
    let ofDay = days.get(key)
    if (ofDay === undefined) {
      ofDay = 0
      for (let slot = day * DAY; slot < (day + 1) * DAY; slot += SLOT) ofDay += usual(slot) * SLOT
      days.set(key, ofDay)
    }
    used += ofDay
  }
  for (let slot = today * DAY; slot < at; slot += SLOT) used += usual(slot) * Math.min(SLOT, at - slot)
  return used
}

/** Kilowatt hours on a meter that follows its watts, also while it was switched off. */
function energyOf(device: Device, at: number): number {
  const set = lastTold(device, 'energy_kwh', at)
  const from = set?.at ?? device.since
  const changes = device.told.filter((one) => one.capability.startsWith('power') && one.at > from && one.at < at)
  const ends = [...changes.map((one) => one.at), at]
  let used = 0
  for (const [i, end] of ends.entries()) {
    const start = ends[i - 1] ?? from
    if (readingOf(device, 'power', start) === false) continue
    const watts = lastTold(device, 'power_watts', start)
    used += watts ? Number(watts.value) * (end - start) : usedBy(device, end) - usedBy(device, start)
  }
  return Number(set?.value ?? 0) + used / (1000 * HOUR)
}

/** The device's state as far as the cluster has heard of it. */
export const stateOf = (device: Device): Record<string, Value | undefined> =>
  Object.fromEntries(
    device.capabilities.flatMap((capability) => {
      const at = device.heard[capability]
      return at ? [[capability, readingOf(device, capability, at)]] : []
    }),
  )

/** How often a reading is kept, and how many are looked through at once. */
const KEPT_EVERY: Readonly<Record<string, number>> = { power_watts: 5 * MINUTE }
const MOST_READINGS = 5_000
const SAMPLES = 15

export function historyOf(device: Device, capability: string, window: { from: number; to: number; buckets: number }) {
  const from = Math.max(window.from, window.to - MOST_READINGS * (KEPT_EVERY[capability] ?? 10 * MINUTE))
  const width = (window.to - window.from) / window.buckets
  const heard = device.heard[capability] ?? 0
  // Nothing is known after the last report, so a curve ends where the state stands.
  const valueAt = (at: number) => Number(readingOf(device, capability, Math.min(at, heard)))
  const starts = Array.from({ length: window.buckets }, (_, i) => window.from + i * width)
  const covered = starts.filter(
    (start) => start >= from && start >= device.since && (device.available || start <= heard),
  )
  const buckets = heard ? covered.map((start) => bucketOf(valueAt, start, width)) : []
  // Only changes are kept: what stayed the same all the time left no reading.
  const [low, high] = [Math.min(...buckets.map(({ min }) => min)), Math.max(...buckets.map(({ max }) => max))]
  return { truncated: from > window.from, buckets: low < high ? buckets : [] }
}

function bucketOf(valueAt: (at: number) => number, start: number, width: number) {
  const readings = Array.from({ length: SAMPLES }, (_, n) => valueAt(start + (n * width) / SAMPLES))
  const avg = readings.reduce((sum, value) => sum + value, 0) / SAMPLES
  const [min, max] = [Math.min(...readings), Math.max(...readings)]
  return { at: Math.round(start), min, max, avg, delta: rounded(valueAt(start + width) - readings[0]!, 6) }
}
