// The figures about a room's devices on its card.

import { formatNumber } from '../model/capabilities'
import { countsOf, isLight, isOn, typeIcon, type RoomGroup } from '../model/devices'
import type { Device } from '../model/records'
import type { Component } from 'vue'

export interface RoomSummary extends RoomGroup {
  types: { type: string; count: number; icon: Component }[]
  readings: { label: string; value: string }[]
  /** The number of devices that do not respond. */
  problems: number
  /** The adapter whose hub named the room; empty when the operator did, or when hubs disagree. */
  source: string
}

export function summaryOfRoom({ name, devices }: RoomGroup): RoomSummary {
  const sources = new Set(devices.flatMap(({ room_source: source }) => (source && source !== 'operator' ? source : [])))
  return {
    name,
    devices,
    types: countsOf(devices.map(({ type }) => type)).map(([type, count]) => ({ type, count, icon: typeIcon(type) })),
    readings: readingsOf(devices),
    problems: devices.filter(({ available }) => !available).length,
    source: sources.size === 1 ? [...sources][0]! : '',
  }
}

function meanOf(devices: readonly Device[], capability: string): number | null {
  const values = devices.map(({ state }) => state[capability]).filter((value) => typeof value === 'number')
  return values.length ? values.reduce((sum, value) => sum + value, 0) / values.length : null
}

function readingsOf(devices: readonly Device[]): RoomSummary['readings'] {
  const [temperature, humidity] = [meanOf(devices, 'temperature'), meanOf(devices, 'humidity')]
  const lights = devices.filter(isLight)
  return [
    ...(temperature === null
      ? []
      : [{ label: 'avg temp', value: `${formatNumber(temperature, { unit: '', decimals: 1 })}°` }]),
    ...(humidity === null ? [] : [{ label: 'humidity', value: `${Math.round(humidity)}%` }]),
    ...(lights.length ? [{ label: 'on', value: `${lights.filter(isOn).length}/${lights.length}` }] : []),
    ...(devices.some(({ state }) => state.occupancy === true) ? [{ label: 'occupied', value: 'Yes' }] : []),
  ]
}
