// What the cluster has measured. Requests are counted in its log, and what they bring about goes with them. The rest is
// worked out from the metric's name, the time and the seed, so that any window gives the same answer every time.

import { createRequestLog, hasFailed, type Request } from '../history/log'
import { createPastRuns } from '../history/runs'
import { HOUR, MINUTE, type Store } from '../store'
import { hoursOfIncident, INCIDENT } from './incident'

export interface Metric {
  /** Samples for each request. Without it the value is read once a minute, busy or not. */
  perRequest?: number
  /** The sample that a request in the log gives, if any. Before the log begins, the usual amount counts. */
  logged?: (request: Request) => number | undefined
  /** Counts what blueprints did by themselves, in place of a share of the requests. */
  isRuns?: true
  /** About how large one sample is; counts have 1. */
  size?: number
  /** The value rises and falls with how busy the cluster is, and swings by this share besides. */
  restless?: number
  /** Now and then an hour has many more. */
  bursts?: true
  /** The values of the label that splits it into series on every host. */
  series?: { label: 'worker' | 'cache'; values: readonly string[] }
  /** Works out what last night's incident makes of the usual amount, so many hours later. */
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
  total_traffic_kb: { perRequest: 1, size: 640 },
  http_requests_time_ms: { perRequest: 1, size: 160, logged: ({ duration }) => duration },
  http_requests: { perRequest: 0.97, logged: (request) => (hasFailed(request) ? undefined : 1) },
  http_requests_error: { perRequest: 0.03, logged: (request) => (hasFailed(request) ? 1 : undefined) },
  precompile_missing: { perRequest: 0.02 },
  new_queue: { perRequest: 0.4 },
  delayed_queue: { perRequest: 0.03 },
  bp_executions: { perRequest: 3.2 },
  bp_trigger_events: { perRequest: 0.3 },
  storage_created: { perRequest: 0.2 },
  storage_updates: { perRequest: 0.5 },
  storage_delete: { perRequest: 0.02 },
  storage_search: { perRequest: 2.4 },
  storage_search_error: { perRequest: 0.005, bursts: true },
  storage_aggregation: { perRequest: 0.1 },
  event_created: { perRequest: 0.3 },
  automations: { perRequest: 1.5, isRuns: true },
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

const BUSIEST = 42

/** How many requests come in the hour that begins then, as long as nothing is wrong. */
export function usualRequests(store: Store, hour: number): number {
  const noise = 0.8 + 0.4 * store.random(`requests in ${hour}`)()
  return 2 + Math.round(BUSIEST * business(new Date(hour * 1000)) * noise)
}

export function createMeasure(store: Store) {
  const log = createRequestLog(store)
  const past = createPastRuns(store)

  function disturbed({ incident, incidentOf }: Metric, usual: number, middle: number, series?: SeriesLabels): number {
    const isMeant =
      !series || (series.labels.host === INCIDENT.node && (series.name ?? series.labels.worker) === incidentOf)
    const hours = incident && isMeant ? hoursOfIncident(store, log)(middle) : 0
    return hours > 0 ? incident!(usual, hours) : usual
  }

  /** The samples of one minute or one hour that begins at `start`. */
  return function measure(name: string, start: number, span: 'minute' | 'hour', series?: SeriesLabels): Summary {
    const metric = METRICS[name]!
    const { perRequest, logged, isRuns, size = 1, restless, bursts } = metric
    const seconds = span === 'hour' ? HOUR : MINUTE
    const isLogged = start >= log.begins
    if (logged && isLogged) return summaryOf(log.within(start, seconds).flatMap((request) => logged(request) ?? []))

    if (isRuns && isLogged) return summaryOf(past.ofAll(start, start + seconds - 1).map(() => 1))

    const labels = series ? JSON.stringify(series) : ''
    const random = store.random(`${name} ${labels} ${span} ${start}`)
    const busy = business(new Date(start * 1000))
    const noise = 0.88 + 0.24 * random()
    const more = bursts && random() < 0.1 ? 7 : 1
    const requests = () =>
      isLogged ? log.within(start, seconds).length : (usualRequests(store, start - (start % HOUR)) * seconds) / HOUR
    const count = Math.round(perRequest ? perRequest * requests() * noise * more : seconds / MINUTE)
    if (count === 0) return NOTHING
    if (size === 1) return { count, sum: count, max: 1, min: 1 }
    const swing = (restless ? 0.7 + 0.3 * busy : 1) * (1 + (restless ?? 0.01) * (2 * random() - 1))
    // Every series keeps its own level.
    const level = series ? 0.3 + store.random(`${name} ${labels}`)() : 1
    const mean = disturbed(metric, size * level * (perRequest ? noise : swing), start + seconds / 2, series)
    const spread = span === 'hour' || perRequest ? 0.2 + random() * 0.3 : 0
    return { count, sum: round(mean * count), max: round(mean * (1 + spread)), min: round(mean * (1 - spread)) }
  }
}

function summaryOf(samples: readonly number[]): Summary {
  if (samples.length === 0) return NOTHING
  const sum = round(samples.reduce((total, sample) => total + sample, 0))
  return { count: samples.length, sum, max: Math.max(...samples), min: Math.min(...samples) }
}

/** How busy the cluster is, from 0 to 1: quiet nights, a dip at noon, half as much at the weekend. */
function business(time: Date): number {
  const hour = time.getHours() + time.getMinutes() / 60
  const around = (middle: number, width: number) => Math.exp(-(((hour - middle) / width) ** 2))
  const day = 0.03 + 0.8 * around(10.5, 2.6) + 0.85 * around(15.5, 3.2)
  return Math.min(1, day) * (time.getDay() % 6 === 0 ? 0.5 : 1)
}

const round = (value: number) => Math.round(value * 100) / 100
