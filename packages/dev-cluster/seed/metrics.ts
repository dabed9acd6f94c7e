// What the cluster would have measured. Nothing is stored: every number is worked out from the metric's name, the time
// and the seed, so that any window gives the same answer every time.

import { HOUR, type Store } from '../store'
import { INCIDENT, incidentStart } from './incident'

export interface Metric {
  /** Samples in a busy hour. Without it the value is read once a minute, busy or not. */
  perHour?: number
  /** About how large one sample is; counts have 1. */
  size?: number
  /** It goes with the day's business, and swings by this share from one minute to the next. */
  restless?: number
  /** Now and then an hour has many more. */
  bursts?: true
  /** The values of the label that splits it into series on every host. */
  series?: { label: 'worker' | 'cache'; values: readonly string[] }
  /** What last night's incident makes of the usual amount, so many hours later. */
  incident?: (usual: number, hours: number) => number
  /** The series on the incident's node that it changes; without it the whole metric. */
  incidentOf?: string
}

const workers = { label: 'worker', values: ['go', 'node', 'python'] } as const
const caches = { label: 'cache', values: ['blueprints', 'documents', 'sessions', 'value_text_template'] } as const

const climbs = (usual: number, hours: number) => usual * (1 + hours / 8)

export const METRICS: Record<string, Metric> = {
  cpu_load: { size: 31, restless: 0.25, series: workers, incident: (load) => load * 1.7, incidentOf: 'go' },
  memory_used_mb: { size: 840, series: workers, incident: climbs, incidentOf: 'go' },
  memory_cache_entries: { size: 5_200, series: caches, incident: climbs, incidentOf: 'documents' },
  memory_cache_bytes: { size: 18_000_000, series: caches, incident: climbs, incidentOf: 'documents' },
  disk_usage_mb: { size: 48_200 },
  db_usage_mb: { size: 12_700 },
  total_traffic_kb: { perHour: 11_800, size: 14 },
  http_requests_time_ms: { perHour: 11_800, size: 86, incident: (ms) => ms * 2.3 },
  http_requests: { perHour: 11_800 },
  // The shops of one country try again and again, all night long.
  http_requests_error: { perHour: 160, bursts: true, incident: (errors) => errors + 1_100 },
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

/** Tells one series from the other, as an answer of the cluster does. */
export interface SeriesLabels {
  name?: string
  labels: { host: string; worker: string }
}

export function createMeasure(store: Store) {
  const failingSince = incidentStart(store) + INCIDENT.delay

  function disturbed({ incident, incidentOf }: Metric, usual: number, middle: number, series?: SeriesLabels): number {
    const hours = (middle - failingSince) / HOUR
    const isMeant =
      !series || (series.labels.host === INCIDENT.node && (series.name ?? series.labels.worker) === incidentOf)
    return incident && hours > 0 && isMeant ? incident(usual, hours) : usual
  }

  /** The samples of one minute or one hour that begins at `start`. */
  return function measure(name: string, start: number, span: 'minute' | 'hour', series?: SeriesLabels): Summary {
    const metric = METRICS[name]!
    const { perHour, size = 1, restless, bursts } = metric
    const labels = series ? JSON.stringify(series) : ''
    const random = store.random(`${name} ${labels} ${span} ${start}`)
    const busy = business(new Date(start * 1000))
    const noise = 0.88 + 0.24 * random()
    const hours = span === 'hour' ? 1 : 1 / 60
    const more = bursts && random() < 0.1 ? 7 : 1
    const change = (usual: number) => disturbed(metric, usual, start + (hours * HOUR) / 2, series)
    const rate = perHour ? perHour * busy * noise * more : 60
    const count = Math.round((size === 1 ? change(rate) : rate) * hours)
    if (count === 0) return NOTHING
    if (size === 1) return { count, sum: count, max: 1, min: 1 }
    const swing = (restless ? 0.7 + 0.3 * busy : 1) * (1 + (restless ?? 0.01) * (2 * random() - 1))
    // Every series keeps its own level.
    const level = series ? 0.3 + store.random(`${name} ${labels}`)() : 1
    const mean = change(size * level * (perHour ? noise : swing))
    const spread = span === 'hour' || perHour ? 0.2 + random() * 0.3 : 0
    return { count, sum: round(mean * count), max: round(mean * (1 + spread)), min: round(mean * (1 - spread)) }
  }
}

/** From 0 to 1: quiet nights, a dip at noon, half as much at the weekend. */
function business(time: Date): number {
  const hour = time.getHours() + time.getMinutes() / 60
  const around = (middle: number, width: number) => Math.exp(-(((hour - middle) / width) ** 2))
  const day = 0.03 + 0.8 * around(10.5, 2.6) + 0.85 * around(15.5, 3.2)
  return Math.min(1, day) * (time.getDay() % 6 === 0 ? 0.5 : 1)
}

const round = (value: number) => Math.round(value * 100) / 100
