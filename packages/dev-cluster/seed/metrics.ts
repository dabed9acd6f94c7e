// What the cluster would have measured. Nothing is stored: every number is worked out from the metric's name, the time
// and the seed, so that any window gives the same answer every time.

import type { Store } from '../store'

export interface Metric {
  /** Samples in a busy hour. Without it the value is read once a minute, busy or not. */
  perHour?: number
  /** About how large one sample is; counts have 1. */
  size?: number
  /** Now and then an hour has many more. */
  bursts?: true
  /** The values of the label that splits it into series on every host. */
  series?: { label: 'worker' | 'cache'; values: readonly string[] }
}

const workers = { label: 'worker', values: ['go', 'node', 'python'] } as const
const caches = { label: 'cache', values: ['blueprints', 'documents', 'sessions', 'value_text_template'] } as const

export const METRICS: Record<string, Metric> = {
  cpu_load: { size: 31, series: workers },
  memory_used_mb: { size: 840, series: workers },
  memory_cache_entries: { size: 5_200, series: caches },
  memory_cache_bytes: { size: 18_000_000, series: caches },
  disk_usage_mb: { size: 48_200 },
  db_usage_mb: { size: 12_700 },
  total_traffic_kb: { perHour: 11_800, size: 14 },
  http_requests_time_ms: { perHour: 11_800, size: 86 },
  http_requests: { perHour: 11_800 },
  http_requests_error: { perHour: 160, bursts: true },
  precompile_missing: { perHour: 6 },
  new_queue: { perHour: 1_900 },
  delayed_queue: { perHour: 45 },
  bp_executions: { perHour: 5_300 },
  bp_trigger_events: { perHour: 940 },
  storage_created: { perHour: 720 },
  storage_updates: { perHour: 2_650 },
  storage_delete: { perHour: 60 },
  storage_search: { perHour: 14_200 },
  storage_search_error: { perHour: 4, bursts: true },
  storage_aggregation: { perHour: 310 },
  event_created: { perHour: 1_100 },
  automations: { perHour: 2_400 },
}

export interface Summary {
  count: number
  sum: number
  max: number
  min: number
}

export const NOTHING: Summary = { count: 0, sum: 0, max: 0, min: 0 }

export function joined(a: Summary, b: Summary): Summary {
  if (a.count === 0 || b.count === 0) return a.count ? a : b
  return { count: a.count + b.count, sum: a.sum + b.sum, max: Math.max(a.max, b.max), min: Math.min(a.min, b.min) }
}

/** The samples of one minute or one hour that begins at `start`; `labels` tells one series from the other. */
export function measure(store: Store, name: string, start: number, span: 'minute' | 'hour', labels = ''): Summary {
  const { perHour, size = 1, bursts } = METRICS[name]!
  const random = store.random(`${name} ${labels} ${span} ${start}`)
  const busy = business(new Date(start * 1000))
  const noise = 0.88 + 0.24 * random()
  const hours = span === 'hour' ? 1 : 1 / 60
  const more = bursts && random() < 0.1 ? 7 : 1
  const count = Math.round(perHour ? perHour * busy * noise * more * hours : 60 * hours)
  if (count === 0) return NOTHING
  if (size === 1) return { count, sum: count, max: 1, min: 1 }
  // Every series keeps its own level.
  const level = labels ? 0.3 + store.random(`${name} ${labels}`)() : 1
  const mean = size * level * (perHour ? noise : 0.7 + 0.3 * busy * noise)
  const spread = span === 'hour' || perHour ? 0.2 + random() * 0.3 : 0
  return { count, sum: round(mean * count), max: round(mean * (1 + spread)), min: round(mean * (1 - spread)) }
}

/** From 0 to 1: quiet nights, a dip at noon, half as much at the weekend. */
function business(time: Date): number {
  const hour = time.getHours() + time.getMinutes() / 60
  const around = (middle: number, width: number) => Math.exp(-(((hour - middle) / width) ** 2))
  const day = 0.03 + 0.8 * around(10.5, 2.6) + 0.85 * around(15.5, 3.2)
  return Math.min(1, day) * (time.getDay() % 6 === 0 ? 0.5 : 1)
}

const round = (value: number) => Math.round(value * 100) / 100
