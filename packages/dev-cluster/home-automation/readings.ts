// What devices measure. It is worked out from device, capability and time, so that state, reports and history agree.

import { DAY, HOUR, MINUTE } from '../store'
import { createRandom } from '../store/random'

type Value = boolean | number | string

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
  /** For a device that is away: when it was last heard. */
  gone_since?: number
  profile: string
  /** What it was told to be, oldest first. */
  told: { capability: string; value: Value; at: number }[]
}

/** How a capability is described to pages, and how its value moves. */
interface Capability {
  kind: 'measure' | 'meter' | 'alarm' | 'state' | 'diagnostic'
  label: string
  unit?: string
  decimals?: number
  min?: number
  max?: number
  chart?: 'line' | 'step'
  binary?: boolean
  record?: boolean
  value(at: number, by: string): Value
}

const noise = (by: string, slot: number): number => createRandom(`${by}/${Math.floor(slot)}`)()

/** Highest in the afternoon, with a little noise from minute to minute. */
const daily = (middle: number, swing: number, decimals = 0) => ({
  decimals,
  value(at: number, by: string) {
    const wave = Math.sin(2 * Math.PI * (at / DAY - 0.375)) + (noise(by, at / MINUTE) - 0.5) / 5
    return Number((middle + swing * (wave + noise(by, 0) - 0.5)).toFixed(decimals))
  },
})
/** On for this share of the time, a quarter of an hour at a time. */
const alarm = (label: string, share: number): Capability => ({
  ...{ kind: 'alarm', label, binary: true, record: true, chart: 'step' },
  value: (at, by) => noise(by, at / (15 * MINUTE)) < share,
})
const state = (label: string, rest: Value, more: Partial<Capability> = {}): Capability => ({
  ...{ kind: 'state', label, chart: 'step', value: () => rest },
  ...more,
})
const measure = (label: string, unit: string, more: Omit<Capability, 'kind' | 'label'>): Capability => ({
  ...{ kind: 'measure', label, unit, record: true },
  ...more,
})

const KWH_PER_HOUR = 0.18

export const CAPABILITIES: Readonly<Record<string, Capability>> = {
  occupancy: alarm('occupancy', 0.2),
  contact: alarm('contact', 0.08),
  vibration: alarm('vibration', 0.05),
  water_leak: alarm('water leak', 0),
  smoke: alarm('smoke', 0),
  power: state('power', false, { binary: true, record: true }),
  brightness: state('brightness', 80, { unit: '%', decimals: 0, min: 0, max: 100 }),
  color_temp: state('colour temperature', 2700, { unit: 'K', decimals: 0 }),
  target_temperature: state('target temperature', 20.5, { unit: '°C', decimals: 1 }),
  hvac_mode: state('mode', 'heat'),
  position: state('position', 100, { unit: '%', decimals: 0, min: 0, max: 100 }),
  temperature: measure('temperature', '°C', daily(20, 2.5, 1)),
  humidity: measure('humidity', '%', { ...daily(52, 9), min: 0, max: 100 }),
  illuminance: measure('illuminance', 'lx', daily(420, 260)),
  co2: measure('CO2', 'ppm', daily(640, 150)),
  power_watts: measure('power', 'W', daily(1_000 * KWH_PER_HOUR, 90)),
  energy_kwh: {
    ...{ kind: 'meter', label: 'energy', unit: 'kWh', decimals: 2, record: true },
    value(at, by) {
      const hours = at / HOUR + 10 * noise(by, 0)
      const total = KWH_PER_HOUR * (hours - (12 / Math.PI) * 0.5 * Math.cos((2 * Math.PI * hours) / 24))
      return Number((total % 100_000).toFixed(3))
    },
  },
  battery: { ...{ kind: 'diagnostic', label: 'battery', unit: '%', decimals: 0, min: 0, max: 100 }, value: () => 87 },
}

export function readingOf({ id, told }: Device, capability: string, at: number): Value | undefined {
  const last = told.findLast((one) => one.capability === capability && one.at <= at)
  return last ? last.value : CAPABILITIES[capability]?.value(at, `${id}/${capability}`)
}

/** Devices report every five minutes; more readings than these are not looked through at once. */
const EVERY = 5 * MINUTE
const MOST_READINGS = 5_000

export function historyOf(device: Device, capability: string, window: { from: number; to: number; buckets: number }) {
  const { to, buckets } = window
  const from = Math.max(window.from, to - MOST_READINGS * EVERY)
  const width = (to - from) / buckets
  const valueAt = (at: number) => Number(readingOf(device, capability, at))
  return {
    truncated: from > window.from,
    buckets: Array.from({ length: buckets }, (_, i) => {
      const start = from + i * width
      const readings = Array.from({ length: 4 }, (_, n) => valueAt(start + (n * width) / 4))
      const [min, max] = [Math.min(...readings), Math.max(...readings)]
      const avg = readings.reduce((sum, value) => sum + value, 0) / readings.length
      return { at: Math.round(start), min, max, avg, delta: valueAt(start + width) - readings[0]! }
    }),
  }
}
