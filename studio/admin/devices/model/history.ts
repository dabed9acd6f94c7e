// The values that a device measured over a window of time: the chart of them, and the figures above it.

import { scaleAround, type Scale } from '#components/chart/geometry'
import { capabilityMeta, formatCapabilityValue, formatNumber } from './capabilities'
import type { HistoryBucket } from './records'

export interface HistoryRange {
  key: string
  label: string
  seconds: number
  /** The number of parts into which the cluster divides the window. */
  buckets: number
}

export const HISTORY_RANGES: readonly HistoryRange[] = [
  { key: '1h', label: '1 hour', seconds: 3_600, buckets: 60 },
  { key: '24h', label: '24 hours', seconds: 86_400, buckets: 96 },
  { key: '7d', label: '7 days', seconds: 604_800, buckets: 168 },
  { key: '30d', label: '30 days', seconds: 2_592_000, buckets: 120 },
]

export interface HistoryDrawing {
  /** In milliseconds. */
  points: { at: number; value: number }[]
  type: 'area' | 'line' | 'bar'
  isStepped: boolean
  scale: Scale
  format(value: number): string
  tipFormat(value: number): string
}

/** Is the capability on or off? The cluster then answers the share of the time that it was on. */
const isOnOff = (capability: string): boolean => {
  const { kind, binary } = capabilityMeta(capability)
  return kind === 'alarm' || (binary && kind !== 'meter')
}

const ON_OFF: Scale = { low: 0, high: 1, ticks: [0, 1] }
const onOrOff = (share: number) => (share >= 0.5 ? 'on' : 'off')
const shareText = (share: number) =>
  share > 0 && share < 1 ? `on ${Math.round(share * 100)}% of the time` : onOrOff(share)

/** Was there a reading in this part of the window? Some clusters answer empty parts, too. */
const hasReading = ({ avg }: HistoryBucket): boolean => typeof avg === 'number'

export function drawingOf(capability: string, buckets: readonly HistoryBucket[]): HistoryDrawing {
  const meta = capabilityMeta(capability)
  const { kind, chart, min, max, decimals } = meta
  const isMeter = kind === 'meter'
  const drawn = isMeter ? buckets : buckets.filter(hasReading)
  const points = drawn.map(({ at, avg, delta }) => ({ at: at * 1000, value: isMeter ? (delta ?? 0) : avg }))
  const values = points.map(({ value }) => value)
  const format = (value: number) => formatNumber(value, meta)
  const shared = {
    points,
    type: isMeter ? ('bar' as const) : kind === 'state' ? ('line' as const) : ('area' as const),
    isStepped: chart === 'step' || kind === 'state' || kind === 'alarm',
  }
  if (isOnOff(capability)) return { ...shared, scale: ON_OFF, format: onOrOff, tipFormat: shareText }
  // The bounds of a meter are those of its counter, but the chart shows by how much that rose.
  const [least, most] = isMeter ? [0, undefined] : [min, max]
  // Values beyond the bounds of a sensor are still drawn within the chart.
  const low = values.some((value) => value < least!) ? undefined : least
  const high = values.some((value) => value > most!) ? undefined : most
  const scale = scaleAround(values, { low, high, least: 10 ** -decimals })
  return { ...shared, scale, format, tipFormat: format }
}

/** The figures above the chart. `seconds` is the length of the whole window. */
export function summaryOf(
  capability: string,
  buckets: readonly HistoryBucket[],
  seconds: number,
): { label: string; value: string }[] {
  if (buckets.length === 0) return []
  const write = (value: number) => formatCapabilityValue(capability, value)
  if (capabilityMeta(capability).kind === 'meter') {
    const rises = buckets.map(({ delta }) => delta ?? 0)
    return [
      { label: 'Total', value: write(rises.reduce((sum, rise) => sum + rise, 0)) },
      { label: 'Peak per bucket', value: write(Math.max(0, ...rises)) },
    ]
  }
  const read = buckets.filter(hasReading)
  if (read.length === 0) return []
  const mean = read.reduce((sum, { avg }) => sum + avg, 0) / read.length
  if (isOnOff(capability)) {
    return [
      { label: 'Active', value: durationText(mean * seconds) },
      { label: 'Of window', value: `${Math.round(mean * 100)}%` },
      { label: 'Buckets with activity', value: String(read.filter(({ max }) => max >= 1).length) },
    ]
  }
  return [
    { label: 'Min', value: write(Math.min(...read.map(({ min }) => min))) },
    { label: 'Average', value: write(mean) },
    { label: 'Max', value: write(Math.max(...read.map(({ max }) => max))) },
  ]
}

/** A time span, as "45s", "2m" or "1h 30m". */
export function durationText(length: number): string {
  const seconds = Math.max(0, Math.round(length))
  if (seconds < 60) return `${seconds}s`
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return `${minutes}m`
  return [`${Math.floor(minutes / 60)}h`, minutes % 60 ? `${minutes % 60}m` : ''].filter(Boolean).join(' ')
}
