// The names, icons and values of devices on the pages, and the groups that they are shown in.

import {
  Battery,
  BatteryLow,
  Blinds,
  CircleDot,
  DoorOpen,
  Fan,
  Lightbulb,
  Lock,
  Microchip,
  Plug,
  Radio,
  Unplug,
  Video,
} from '@lucide/vue'
import { address } from '#components/format/address'
import { shortAgo } from '#components/format/times'
import { ClusterRest } from '#core/cluster/cluster-rest'
import type { Component } from 'vue'
import type { Device, Value } from './records'

export type Tone = '' | 'is-on' | 'is-alert' | 'is-warn' | 'is-danger' | 'ha-muted'

const ADAPTERS: ReadonlyMap<string, string> = new Map([
  ['zigbee', 'Zigbee'],
  ['zwave', 'Z-Wave'],
  ['matter', 'Matter / Thread'],
  ['hue', 'Hue bridge'],
  ['daikin', 'Daikin'],
  ['daikin_cloud', 'Daikin Onecta'],
  ['unifi', 'UniFi'],
])
export const adapterLabel = (key: string): string => ADAPTERS.get(key) ?? key

const TYPES: ReadonlyMap<string, { icon: Component; several: string }> = new Map([
  ['sensor', { icon: Radio, several: 'Sensors' }],
  ['light', { icon: Lightbulb, several: 'Lights' }],
  ['switch', { icon: Plug, several: 'Switches' }],
  ['climate', { icon: Fan, several: 'Climate' }],
  ['cover', { icon: Blinds, several: 'Covers' }],
  ['lock', { icon: Lock, several: 'Locks' }],
  ['button', { icon: CircleDot, several: 'Buttons' }],
  ['camera', { icon: Video, several: 'Cameras' }],
  ['door', { icon: DoorOpen, several: 'Doors' }],
])
export const typeIcon = (type: string): Component => TYPES.get(type)?.icon ?? Microchip
/** The name of a type in the plural, as "Sensors". */
export const typeLabel = (type: string): string => TYPES.get(type)?.several ?? type

export const nameOf = ({ name, native_id }: Pick<Device, 'name' | 'native_id'>): string => name || native_id

export const deviceLink = ({ id }: Pick<Device, 'id'>): string =>
  address`/${ClusterRest.customHost}/home-automation/devices/${id}`

/** The time since then, as "5m ago"; "never" for 0. */
export const relative = (seconds: number, now?: number): string => (seconds ? shortAgo(seconds, now) : 'never')

export interface StateChip {
  key: string
  label: string
  tone: Tone
}

type Chip = (value: Value) => [label: string, tone?: Tone] | null

const either =
  (on: string, off: string, tone: Tone): Chip =>
  (value) =>
    value ? [on, tone] : [off]
const whenOn =
  (label: string, tone: Tone): Chip =>
  (value) =>
    value ? [label, tone] : null
/** A chip for a number. If a device sends a text where a number belongs, the text is shown. */
const number = (write: (value: number) => string, toneOf: (value: number) => Tone = () => ''): Chip => {
  return (value) => (typeof value === 'number' ? [write(value), toneOf(value)] : value === '' ? null : [String(value)])
}

const CHIPS: readonly (readonly [key: string, chip: Chip])[] = [
  ['occupancy', either('Occupied', 'Clear', 'is-alert')],
  ['contact', either('Open', 'Closed', 'is-alert')],
  ['water_leak', whenOn('Water!', 'is-danger')],
  ['smoke', whenOn('smoke detected', 'is-danger')],
  ['gas', whenOn('gas detected', 'is-danger')],
  ['vibration', whenOn('Moved', 'is-alert')],
  ['power', either('On', 'Off', 'is-on')],
  ['brightness', number((value) => `${Math.round(value)}%`)],
  ['temperature', number((value) => `${value.toFixed(1)} °C`)],
  ['humidity', number((value) => `${Math.round(value)}% RH`)],
  ['target_temperature', number((value) => `→ ${value.toFixed(1)} °C`)],
  ['hvac_mode', (value) => (value === '' ? null : [String(value)])],
  ['illuminance', number((value) => `${Math.round(value)} lx`)],
  [
    'battery',
    number(
      (value) => `${Math.round(value)}%`,
      (value) => (value < 10 ? 'is-danger' : value < 20 ? 'is-warn' : 'ha-muted'),
    ),
  ],
]

/** The values that a device reports, in a few words each. */
export const stateChips = ({ state }: Pick<Device, 'state'>): StateChip[] =>
  CHIPS.flatMap(([key, chip]) => {
    const value = state[key]
    const shown = value === undefined || value === null ? null : chip(value)
    return shown ? [{ key, label: shown[0], tone: shown[1] ?? '' }] : []
  })

/** The battery in percent, or null for a device that reports none. */
export const batteryOf = ({ state }: Pick<Device, 'state'>): number | null =>
  typeof state.battery === 'number' ? state.battery : null

interface Alert {
  key: string
  has(device: Device): boolean
  one: string
  several: string
  icon: Component
  tone: 'is-danger' | 'is-warn'
  detail: string
}

const hasBattery = (from: number, below: number) => (device: Device) => {
  const battery = batteryOf(device)
  return battery !== null && battery >= from && battery < below
}

const ALERTS: readonly Alert[] = [
  {
    key: 'offline',
    has: ({ available }) => !available,
    one: 'device not responding',
    several: 'devices not responding',
    icon: Unplug,
    tone: 'is-danger',
    detail: 'Adopted, but it has not reported since the node last heard from it.',
  },
  {
    key: 'battery-critical',
    has: hasBattery(-Infinity, 10),
    one: 'battery under 10%',
    several: 'batteries under 10%',
    icon: Battery,
    tone: 'is-danger',
    detail: 'About to go dark. A sensor that dies silently stops firing its flows.',
  },
  {
    key: 'battery-low',
    has: hasBattery(10, 20),
    one: 'battery under 20%',
    several: 'batteries under 20%',
    icon: BatteryLow,
    tone: 'is-warn',
    detail: 'Worth replacing on the next pass through the house.',
  },
]

export interface AlertGroup extends Pick<Alert, 'key' | 'icon' | 'tone' | 'detail'> {
  devices: Device[]
  /** The name of the group, as "batteries under 20%". */
  label: string
}

/** The adopted devices that somebody should look after, in groups. A device may stand in two of them. */
export const alertGroups = (adopted: readonly Device[]): AlertGroup[] =>
  ALERTS.flatMap(({ has, one, several, key, icon, tone, detail }) => {
    const devices = adopted.filter(has)
    if (devices.length === 0) return []
    return [{ key, icon, tone, detail, devices, label: devices.length === 1 ? one : several }]
  })

/** Is the device a lamp, or a switch that lamps may be plugged into? */
export const isLight = ({ type }: Pick<Device, 'type'>): boolean => type === 'light' || type === 'switch'
export const isOn = ({ state }: Pick<Device, 'state'>): boolean => state.power === true

/** The number of times that each text occurs, in alphabetical order. */
export const countsOf = (texts: readonly string[]): (readonly [text: string, count: number])[] =>
  [...new Set(texts)].toSorted().map((text) => [text, texts.filter((one) => one === text).length])

/** Texts as people order them: aisle 2 comes before aisle 10. */
export const byText = new Intl.Collator(undefined, { numeric: true }).compare

/** Rooms in their order: devices without one come last. */
export const byRoom = (a: string, b: string): number => Number(!a) - Number(!b) || byText(a, b)

export interface RoomGroup {
  /** Empty for the devices without a room. */
  name: string
  devices: Device[]
}

export function roomGroups(devices: readonly Device[]): RoomGroup[] {
  const rooms = new Map<string, Device[]>()
  for (const device of devices) {
    const room = rooms.get(device.room)
    if (room) room.push(device)
    else rooms.set(device.room, [device])
  }
  return [...rooms].map(([name, inRoom]) => ({ name, devices: inRoom })).toSorted((a, b) => byRoom(a.name, b.name))
}
