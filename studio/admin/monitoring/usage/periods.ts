import { Format } from '#core/text/format'
import dayjs from 'dayjs'
import { DAY, HOUR, secondsFromNow, type ClusterStatsQuery, type Metric } from '../../dashboards/cluster-stats'

export const PRESETS = ['7d', '30d', '90d', 'ytd'] as const
export type Preset = (typeof PRESETS)[number]

/** How many days back a preset begins. */
export const daysOf = (preset: Preset): number =>
  preset === 'ytd' ? dayjs().diff(dayjs().startOf('year'), 'day') : Number.parseInt(preset)

export function rangeText(preset: Preset): string {
  const day = (seconds: number) => Format.dateCustom(seconds, 'MMM D, YYYY')
  return `${day(secondsFromNow(-daysOf(preset), DAY))} - ${day(secondsFromNow())}`
}

/** Hourly charts cover as many hours as the preset has days. */
export const periodQuery = (metric: Metric, period: 'hour' | 'day', preset: Preset): ClusterStatsQuery => ({
  metric,
  from: secondsFromNow(-daysOf(preset), period === 'day' ? DAY : HOUR),
  to: secondsFromNow(),
  key_format: period === 'day' ? 'dd/MM' : 'dd MMM',
})

/** A calendar month in UTC: this one, or so many before it. */
export function monthQuery(metric: Metric, before = 0, now = new Date()): ClusterStatsQuery {
  const startOf = (back: number) => Date.UTC(now.getUTCFullYear(), now.getUTCMonth() - back) / 1000
  return { metric, from: startOf(before), to: startOf(before - 1) - 1, key_format: 'dd MMM' }
}

export const monthName = (now = new Date()): string => now.toLocaleString('en', { month: 'long', timeZone: 'UTC' })
