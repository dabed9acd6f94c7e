// What the cluster says about the devices that its radios and hubs reach.

import { isObject, textOf } from '#libs/values'
import { listOf } from '#components/format/row'

/** What a device last reported; null when the cluster knows of the capability but has no value yet. */
export type Value = boolean | number | string | null | undefined

export interface Device {
  id: string
  /** The radio's or hub's own id. */
  native_id: string
  name: string
  /** Empty for a device without one. */
  room: string
  /** "operator", or the adapter whose hub named the room. */
  room_source: string
  adapter: string
  manufacturer: string
  model: string
  type: string
  capabilities: string[]
  /** Fills in as the device reports: the cluster forgets it when it restarts. */
  state: Record<string, Value>
  /** Only the cluster decides whether a device responds. */
  available: boolean
  /** In service: it fires triggers and takes commands. */
  adopted: boolean
  /** In seconds; 0 is never. */
  last_seen: number
  profile: string
}

const TEXTS = [
  'id',
  'native_id',
  'name',
  'room',
  'room_source',
  'adapter',
  'manufacturer',
  'model',
  'type',
  'profile',
] as const

/** A device as the pages count on it, whatever its record lacks. */
export function deviceFrom(record: Record<string, unknown>): Device {
  const texts = Object.fromEntries(TEXTS.map((field) => [field, textOf(record[field] ?? '')]))
  return {
    ...(texts as Pick<Device, (typeof TEXTS)[number]>),
    capabilities: listOf(record.capabilities).map(textOf),
    state: isObject(record.state) ? (record.state as Device['state']) : {},
    available: record.available === true,
    adopted: record.adopted === true,
    last_seen: Number(record.last_seen) || 0,
  }
}

/** What a device said, as everybody hears it who follows it. */
export interface DeviceReport {
  /** The whole device, as it is since then. */
  device: Device
  /** What was reported; without it only the record has changed. */
  capability: string
  value: Value
  /** Whether the value is another one than before. */
  changed: boolean
  at: number
}

/** The report in a broadcast, or null when it holds none. */
export function reportFrom({ event, message }: { event?: string; message?: unknown }): DeviceReport | null {
  if (event !== 'homeassist_device' || !isObject(message) || !isObject(message.device)) return null
  const device = deviceFrom(message.device)
  if (!device.id) return null
  return {
    device,
    capability: textOf(message.capability ?? ''),
    value: message.value as Value,
    changed: message.changed === true,
    at: Number(message.at) || Math.floor(Date.now() / 1000),
  }
}

export interface Adapter {
  name: string
  connected: boolean
}

/** What was read in one part of a window of time. */
export interface HistoryBucket {
  /** In seconds. */
  at: number
  min: number
  max: number
  /** Of an alarm: the share of the time that it was on. */
  avg: number
  /** How much a meter has risen. */
  delta?: number
}

export interface History {
  buckets: HistoryBucket[]
  /** The window holds more readings than the cluster looks through: only the newest count. */
  truncated: boolean
}
