// The cluster's statistics: samples of named metrics, summarised over time.
//
//   const stats = createClusterStats(ClusterSocket.request)
//   const lastDay = { from: secondsFromNow(-24, HOUR), to: secondsFromNow() }
//   await stats.buckets('hour', { metric: 'http_requests', ...lastDay, key_format: 'HH:00' })

import type { StatsBucket, StatsSeries } from '#components/chart/series'
import { listOf, recordsIn } from '#components/format/row'
import { isNoAnswer } from '#core/cluster/cluster-rest'
import { isObject, messageOf, textOf } from '#libs/values'

/** The metrics of the cluster. Sizes are in the unit of the name, `cpu_load` in percent, all others are counts. */
export type Metric =
  | 'cpu_load'
  | 'memory_used_mb'
  | 'memory_cache_entries'
  | 'memory_cache_bytes'
  | 'total_traffic_kb'
  | 'http_requests_time_ms'
  | 'http_requests'
  | 'http_requests_error'
  | 'precompile_missing'
  | 'new_queue'
  | 'delayed_queue'
  | 'disk_usage_mb'
  | 'db_usage_mb'
  | 'bp_executions'
  | 'bp_trigger_events'
  | 'storage_created'
  | 'storage_updates'
  | 'storage_delete'
  | 'storage_search'
  | 'storage_search_error'
  | 'storage_aggregation'
  | 'event_created'
  | 'automations'

export interface ClusterStatsQuery {
  metric: Metric
  /** Unix seconds, as `to`. */
  from: number
  to: number
  /** The format of each bucket's label, such as "HH:00". */
  key_format: string
}

export interface StatsTotals {
  total_count?: number
  total_sum?: number
  average_value?: number
}

export interface StatsRankEntry {
  labels?: { action_guid?: string }
  count: number
}

export interface ClusterNode {
  host: string
  process: string
  internal_ip?: string
  /** "up" while the node runs. */
  state: string
  version?: string
  hash?: string
  node_type?: string
  env?: string
  cpus?: number
  backend_workers?: number
  web_workers?: number
  workers?: number
  alive_since?: number
}

/** The beginning of a node's build hash, empty where the node doesn't know it. */
export const shortHash = (hash: unknown): string => textOf(hash === 'unknown' ? '' : hash).slice(0, 8)

/** `request` of either client of the cluster. */
export type Request = (method: string, path: string, options?: { body?: unknown }) => Promise<unknown>

export const MINUTE = 60
export const HOUR = 60 * MINUTE
export const DAY = 24 * HOUR

/** Whole unix seconds, so many units from now. */
export const secondsFromNow = (offset = 0, unit = 1): number => Math.floor(Date.now() / 1000 + offset * unit)

const listed = <Found>(answer: unknown) => recordsIn(answer) as Found[]

export function createClusterStats(request: Request) {
  const ask = (path: string, body: object) => request('POST', `_system/${path}`, { body })
  return {
    buckets: async (period: 'hour' | 'day', query: ClusterStatsQuery) =>
      listed<StatsBucket>(await ask(`cluster_stats/${period}`, query)),
    totals: async (query: ClusterStatsQuery): Promise<StatsTotals> => {
      const answer = await ask('cluster_stats/monthly_count', query)
      return isObject(answer) ? answer : {}
    },
    series: async (period: 'minute' | 'hour', query: ClusterStatsQuery & { match_labels: Record<string, string> }) =>
      recordsIn(await ask(`cluster_stats_series/${period}`, query)).map((one): StatsSeries => ({
        ...one,
        data: listed(one.data),
      })),
    /** The hosts that reported the metric in the last two days. */
    hosts: async (metric: Metric) => {
      const query = { metric, from: secondsFromNow(-2, DAY), to: secondsFromNow(1, DAY), label: 'host' }
      return listOf(await ask('cluster_stats_labels/day', query)).map(String)
    },
    /** The labels with the most samples, the largest count first. */
    ranking: async (query: ClusterStatsQuery) =>
      listed<StatsRankEntry>(await ask('cluster_stats_data/month', { ...query, sort: 'count', limit: 50 })),
    nodes: async () => listed<ClusterNode>(await request('GET', '_system/nodes')),
  }
}

export interface StatsNote {
  title: string
  detail: string
}

const NO_ACCESS: StatsNote = {
  title: 'You do not have access to cluster statistics',
  detail: 'This page needs the cluster statistics permission on your account.',
}
const REFUSALS = new Map([
  ['INSUFFICIENT_PERMISSIONS', NO_ACCESS],
  ['SCOPE_ACCESS_FORBIDDEN', NO_ACCESS],
])
const CANNOT_SUMMARISE = {
  Memory: 'This node records per-minute memory metrics, but its storage engine cannot summarise them into a series.',
  Usage:
    'This node records them, but its storage engine cannot summarise them. ' +
    'The underlying measurements are still being collected and are not lost.',
}

/** The notice above a page's charts when its statistics can't be read. */
export function statsNote(kind: 'Memory' | 'Usage', error: unknown): StatsNote {
  const code = isNoAnswer(error) ? '' : messageOf(error)
  if (code === 'NOT_AVAILABLE_ON_THIS_STORAGE_ENGINE') {
    return { title: `${kind} statistics need Elasticsearch`, detail: CANNOT_SUMMARISE[kind] }
  }
  return (
    REFUSALS.get(code) ?? {
      title: `${kind} statistics could not be read`,
      detail: code || 'The node did not answer.',
    }
  )
}
