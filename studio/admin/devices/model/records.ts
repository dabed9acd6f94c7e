// The cluster's records of the devices that its radios and hubs reach.

import { isObject, textOf } from '#libs/values'
import { listOf } from '#components/format/row'

/** The last value that a device reported; null when the cluster knows of the capability but has no value yet. */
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
  /** The last values. They fill in as the device reports, since the cluster forgets them when it restarts. */
  state: Record<string, Value>
  /** Does the device respond? Only the cluster decides that. */
  available: boolean
  /** The device is in service: it fires triggers and takes commands. */
  adopted: boolean
  /** The time of the last report in seconds; 0 is never. */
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

/** Makes a device that the pages can count on, whatever its record lacks. */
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

/** A report of a device, as everybody hears it who follows the device. */
export interface DeviceReport {
  /** The whole device, as it is since the report. */
  device: Device
  /** The capability that was reported. Without one only the record has changed. */
  capability: string
  value: Value
  /** The value differs from the one before. */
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

/** The readings in one part of a window of time. */
export interface HistoryBucket {
  /** In seconds. */
  at: number
  min: number
  max: number
  /** The average. For an alarm it is the share of the time that it was on. */
  avg: number
  /** The amount by which a meter has risen. */
  delta?: number
}

export interface History {
  buckets: HistoryBucket[]
  /** The window holds more readings than the cluster looks through: only the newest count. */
  truncated: boolean
}
