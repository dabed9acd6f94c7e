export type Severity = 'critical' | 'veryslow' | 'slow' | 'moderate' | 'good' | 'fast' | 'none'

/** The usual times of blocks of one type. */
export interface Baseline {
  readonly samples?: number
  readonly avg_ms?: number
  readonly stddev_ms?: number
}
export type Baselines = Readonly<Record<string, Baseline | undefined>>

export interface TimedBlock {
  readonly guid: string
  /** The block's duration in the run, in milliseconds. */
  readonly time: number
}

export const SEVERITY_COLORS: Readonly<Record<Severity, { readonly color: string; readonly background: string }>> = {
  critical: { color: '#cc3333', background: 'rgba(204, 51, 51, 0.30)' },
  veryslow: { color: '#cc5533', background: 'rgba(204, 85, 51, 0.25)' },
  slow: { color: '#cc9933', background: 'rgba(204, 153, 51, 0.30)' },
  moderate: { color: '#99cc33', background: 'rgba(153, 204, 51, 0.22)' },
  good: { color: '#33aa33', background: 'rgba(51, 170, 51, 0.25)' },
  fast: { color: '#227722', background: 'rgba(34, 119, 34, 0.30)' },
  none: { color: '#4a5568', background: 'rgba(74, 85, 104, 0.30)' },
}

/** Ratings by the number of standard deviations above the type's average. */
const UNUSUAL: readonly (readonly [from: number, severity: Severity])[] = [
  [3, 'critical'],
  [2, 'veryslow'],
  [1, 'slow'],
]
/** Ratings by the ratio to the run's average, for types without a baseline. */
const RELATIVE: readonly (readonly [above: number, severity: Severity])[] = [
  [3, 'critical'],
  [2, 'veryslow'],
  [1.5, 'slow'],
  [1, 'moderate'],
  [0.5, 'good'],
]
/** The smallest deviation that is assumed, or types with constant times would be marked for the slightest delay. */
const LEAST_DEVIATION_MS = 0.5

export interface Rated {
  /** Baselines by type. Null if none are known: the run's own average decides then. */
  readonly stats: Baselines | null
  readonly type: string
  readonly time: unknown
  readonly runAverage?: number
  readonly minSamples?: number
}

export function performanceSeverity({ stats, type, time, runAverage = 0, minSamples = 20 }: Rated): Severity {
  const ms = Number.parseFloat(String(time))
  if (Number.isNaN(ms)) return 'none'
  if (!stats) return RELATIVE.find(([above]) => ms > above * runAverage)?.[1] ?? 'fast'
  const { samples = 0, avg_ms = 0, stddev_ms = 0 } = (Object.hasOwn(stats, type) && stats[type]) || {}
  if (samples < minSamples) return 'none'
  const deviations = (ms - avg_ms) / Math.max(stddev_ms, LEAST_DEVIATION_MS)
  return UNUSUAL.find(([from]) => deviations >= from)?.[1] ?? 'none'
}

/** The times of a run with further ones, from other paths and viewed iterations. The largest comes first. */
export function withTimes(list: readonly TimedBlock[], times: Iterable<readonly [string, number]>): TimedBlock[] {
  const all = new Map([...list.map(({ guid, time }) => [guid, time] as const), ...times])
  return [...all].flatMap(([guid, time]) => (guid && time ? { guid, time } : [])).sort((a, b) => b.time - a.time)
}

export const totalTime = (list: readonly TimedBlock[]): number => list.reduce((sum, { time }) => sum + (time || 0), 0)
export const averageTime = (list: readonly TimedBlock[]): number => (list.length ? totalTime(list) / list.length : 0)
