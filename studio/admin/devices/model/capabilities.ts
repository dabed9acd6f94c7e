// The capabilities of devices, as the cluster describes them, and the way in which their values are written.

import { listOf } from '#components/format/row'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { isObject, textOf } from '#libs/values'
import { shallowRef } from 'vue'
import { ClusterHome } from './cluster-home'
import type { Value } from './records'

export interface CapabilityMeta {
  /** "measure", "meter", "alarm", "state", "event", "diagnostic" or a word of a newer cluster. */
  kind: string
  label: string
  unit: string
  decimals: number
  /** The ends of the axis for its values, if it has any. */
  min?: number
  max?: number
  chart: string
  /** The cluster keeps its history. */
  record: boolean
  /** The value is on or off, however that is written. */
  binary: boolean
}

const UNITS: Readonly<Record<string, string>> = {
  temperature: '°C',
  target_temperature: '°C',
  humidity: '%',
  battery: '%',
  brightness: '%',
  illuminance: 'lx',
  color_temp: 'K',
  pressure: 'hPa',
  power_watts: 'W',
  energy_kwh: 'kWh',
  co2: 'ppm',
  position: '%',
}

/** The words for on and off. */
const WORDS: Readonly<Record<string, readonly [on: string, off: string]>> = {
  contact: ['Open', 'Closed'],
  occupancy: ['Occupied', 'Clear'],
  power: ['On', 'Off'],
  water_leak: ['Water detected', 'Dry'],
  smoke: ['Smoke detected', 'Clear'],
  battery_low: ['Low', 'OK'],
}

interface Descriptions {
  capabilities: Record<string, unknown>
  recorded: ReadonlySet<string>
}

const NOTHING: Descriptions = { capabilities: {}, recorded: new Set() }
const log = new Logger('HomeAssist - Capabilities')

const known = shallowRef(NOTHING)
let request: Promise<void> | null = null
let askedHost = ''

/**
 * Asks the cluster once for the description of its capabilities. Later callers share the answer. It never fails:
 * without an answer values have their usual units, and the next page asks again.
 */
export function loadCapabilities(): Promise<void> {
  const host = ClusterRest.customHost
  if (host !== askedHost) {
    askedHost = host
    known.value = NOTHING
    request = null
  }
  return (request ??= ClusterHome.capabilities().then(
    ({ capabilities, recorded }) => {
      if (host !== askedHost) return
      known.value = {
        capabilities: isObject(capabilities) ? capabilities : {},
        recorded: new Set(listOf(recorded).map(textOf)),
      }
    },
    (error: unknown) => {
      log.debug('Cluster cannot describe capabilities', error)
      if (host === askedHost) request = null
    },
  ))
}

export const isRecorded = (key: string): boolean => known.value.recorded.has(key)

const numberOr = <Other>(value: unknown, other: Other) => (typeof value === 'number' ? value : other)

export function capabilityMeta(key: string): CapabilityMeta {
  const { capabilities } = known.value
  const told = Object.hasOwn(capabilities, key) && isObject(capabilities[key]) ? capabilities[key] : {}
  return {
    kind: textOf(told.kind) || 'state',
    label: textOf(told.label) || key.replaceAll('_', ' '),
    unit: 'unit' in told ? textOf(told.unit) : (Object.hasOwn(UNITS, key) && UNITS[key]) || '',
    decimals: numberOr(told.decimals, 1),
    min: numberOr(told.min, undefined),
    max: numberOr(told.max, undefined),
    chart: textOf(told.chart) || 'line',
    record: told.record === true,
    binary: told.binary === true,
  }
}

/** A value of the capability, as "21.5 °C", "Open" or "heat". */
export function formatCapabilityValue(key: string, value: Value): string {
  if (value === undefined || value === null || value === '') return '—'
  const { binary, unit, decimals } = capabilityMeta(key)
  if (typeof value === 'boolean' || binary) {
    const [on, off] = Object.hasOwn(WORDS, key) ? WORDS[key]! : ['Yes', 'No']
    return value === true || value === 1 || value === '1' ? on : off
  }
  return typeof value === 'number' ? formatNumber(value, { unit, decimals }) : textOf(value)
}

export function formatNumber(value: number, { unit, decimals }: Pick<CapabilityMeta, 'unit' | 'decimals'>): string {
  const text = value.toFixed(Math.max(decimals, 0))
  // A value a little below zero would be written "-0.0".
  const plain = Number(text) === 0 ? text.replace('-', '') : text
  return unit ? `${plain} ${unit}` : plain
}

/** The name of a capability as a heading, such as "Water leak". */
export const capabilityTitle = (key: string): string => {
  const { label } = capabilityMeta(key)
  return label.charAt(0).toUpperCase() + label.slice(1)
}
