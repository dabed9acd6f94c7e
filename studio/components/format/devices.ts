import { textOf } from '#libs/values'
import { Bot, Brain, Monitor, Server, Smartphone, Tablet } from '@lucide/vue'
import type { Component } from 'vue'
import type { Row } from './row'

interface DeviceRow {
  flag: string
  icon: Component
  color: string
  title(row: Row): string
}

/** Kinds of devices. The first whose flag is set in the request counts; the last stands for all others. */
const DEVICES: readonly DeviceRow[] = [
  { flag: 'is_bot', icon: Bot, color: 'var(--chart-5)', title: () => 'Bot' },
  { flag: 'is_ai', icon: Brain, color: 'var(--info)', title: (row) => `AI: ${textOf(row.ai_type) || 'unknown'}` },
  { flag: 'is_mobile', icon: Smartphone, color: 'var(--ok)', title: (row) => `Mobile: ${textOf(row.device_os)}` },
  { flag: 'is_tablet', icon: Tablet, color: 'var(--ok)', title: (row) => `Tablet: ${textOf(row.device_os)}` },
  {
    flag: 'is_desktop',
    icon: Monitor,
    color: 'var(--info)',
    title: (row) => `Desktop: ${textOf(row.browser)} ${textOf(row.browser_version)}`,
  },
  { flag: '', icon: Server, color: 'var(--text-faint)', title: () => 'Server/Other' },
]

const deviceOf = (row: Row) => DEVICES.find(({ flag }) => !flag || row[flag])!

/** The icon, and its colour, for the device that sent a request. */
export function getApiDeviceIcon(row: Row): { icon: Component; color: string } {
  const { icon, color } = deviceOf(row)
  return { icon, color }
}
export const getApiDeviceTitle = (row: Row): string => deviceOf(row).title(row)
