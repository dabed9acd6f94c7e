import { chartColor } from '#components/chart/series'
import { HOUR, MINUTE, secondsFromNow, type ClusterStatsQuery, type Metric } from '../cluster-stats'

export interface ChartGroup {
  title: string
  description: string
  metric: Metric
  unit: string
  empty: string
  /** The scale of the group's charts ends at this value or higher. */
  least: number
}

export const GROUPS: readonly ChartGroup[] = [
  {
    title: 'CPU Usage',
    description: 'Per-worker CPU utilization across nodes',
    metric: 'cpu_load',
    unit: '%',
    empty: 'No CPU data available',
    least: 100,
  },
  {
    title: 'Memory Usage',
    description: 'Per-worker memory consumption across nodes',
    metric: 'memory_used_mb',
    unit: ' MB',
    empty: 'No memory data available',
    least: 0,
  },
]

/** The time that a chart looks back, in units. The chart is read again at every whole unit. */
export interface ChartSpan {
  text: string
  period: 'minute' | 'hour'
  back: number
  unit: number
  key_format: string
  /** The path of the drawn value in a bucket. */
  value: string
}

export const SPANS: readonly ChartSpan[] = [
  { text: 'Last 45 minutes', period: 'minute', back: 45, unit: MINUTE, key_format: 'HH:mm', value: 'total_sum.value' },
  { text: 'Last 6 hours', period: 'hour', back: 6, unit: HOUR, key_format: 'HH', value: 'total_avg.value' },
]

export const queryOf = (
  metric: Metric,
  { back, unit, key_format }: Pick<ChartSpan, 'back' | 'unit' | 'key_format'>,
  match_labels: Record<string, string>,
): ClusterStatsQuery & { match_labels: Record<string, string> } => ({
  metric,
  from: secondsFromNow(-back, unit),
  to: secondsFromNow(),
  key_format,
  match_labels,
})

/** The colours that every cluster's workers have; others follow. */
export const WORKERS = ['go', 'node', 'python']
export const workerColor = (kind = ''): string | undefined =>
  WORKERS.includes(kind) ? chartColor(WORKERS.indexOf(kind)) : undefined
