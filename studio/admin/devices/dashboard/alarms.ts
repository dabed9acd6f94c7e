// Dangers in the house that can't wait.

import { Droplets, Flame, Wind } from '@lucide/vue'
import type { AlertGroup } from '../model/devices'
import type { Device } from '../model/records'

const ALARMS = [
  { key: 'smoke', icon: Flame, one: 'smoke alarm', several: 'smoke alarms' },
  { key: 'gas', icon: Wind, one: 'gas alarm', several: 'gas alarms' },
  { key: 'water_leak', icon: Droplets, one: 'water leak', several: 'water leaks' },
] as const

export type AlarmGroup = Omit<AlertGroup, 'detail'>

/** The adopted devices that sound an alarm now. Unlike alerts, alarms say nothing about the devices themselves. */
export const alarmGroups = (adopted: readonly Device[]): AlarmGroup[] =>
  ALARMS.flatMap(({ key, icon, one, several }) => {
    const devices = adopted.filter(({ state }) => state[key])
    if (devices.length === 0) return []
    return [{ key, icon, tone: 'is-danger', devices, label: devices.length === 1 ? one : several }]
  })
