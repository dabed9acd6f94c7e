import { Format } from '#core/text/format'
import dayjs from 'dayjs'
import { DAY, HOUR, secondsFromNow, type ClusterStatsQuery, type Metric } from '../cluster-stats'

export const PRESETS = ['7d', '30d', '90d', 'ytd'] as const
export type Preset = (typeof PRESETS)[number]

/** The days that a preset goes back. The cluster counts in days of UTC, and the year begins with the first of them. */
function daysOf(preset: Preset): number {
  if (preset !== 'ytd') return Number.parseInt(preset)
  const year = Date.UTC(new Date().getFullYear(), 0) / 1000
  return Math.max(0, secondsFromNow() - year) / DAY
}

export function rangeText(preset: Preset): string {
  const day = (seconds: number) => Format.dateCustom(seconds, 'MMM D, YYYY')
  const start = preset === 'ytd' ? dayjs().startOf('year').unix() : secondsFromNow(-daysOf(preset), DAY)
  return `${day(start)} - ${day(secondsFromNow())}`
}

/** Hourly charts cover as many hours as the preset has days, begun ones included. */
export const periodQuery = (metric: Metric, period: 'hour' | 'day', preset: Preset): ClusterStatsQuery => ({
  metric,
  from: period === 'day' ? secondsFromNow(-daysOf(preset), DAY) : secondsFromNow(-Math.ceil(daysOf(preset)), HOUR),
  to: secondsFromNow(),
  key_format: period === 'day' ? 'dd/MM' : 'dd MMM',
})

/** A calendar month in UTC: this one, or so many before it. */
export function monthQuery(metric: Metric, before = 0, now = new Date()): ClusterStatsQuery {
  const startOf = (back: number) => Date.UTC(now.getUTCFullYear(), now.getUTCMonth() - back) / 1000
  return { metric, from: startOf(before), to: startOf(before - 1) - 1, key_format: 'dd MMM' }
}

export const monthName = (now = new Date()): string => now.toLocaleString('en', { month: 'long', timeZone: 'UTC' })
