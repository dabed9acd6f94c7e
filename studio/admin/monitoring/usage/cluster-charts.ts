import type { SeriesDescription } from '#components/chart/series'
import type { Metric } from '../cluster-stats'

export interface UsageChart {
  id: string
  title: string
  description: string
  metric: Metric
  period: 'hour' | 'day'
  showAverage: boolean
  dataKeys: readonly SeriesDescription[]
  emptyMessage: string
  loadingMessage?: string
}

type Conversion = (value: unknown) => unknown
const thousandth: Conversion = (value) => Number(value) / 1000
const wholeGB: Conversion = (megabytes) => Math.ceil(Number(megabytes) / 1024)

function series(name: string, key: string, key_convert?: Conversion, y_key_suffix?: string): SeriesDescription {
  return { name, key: `${key}.value`, key_convert, y_key_suffix, category_key: 'key_as_string' }
}
/** Counts are drawn in thousands. */
const thousands = (name: string) => [series(name, 'total_sum', thousandth, 'K')]
const counts = (name: string) => [series(name, 'total_sum')]

type Words = Pick<UsageChart, 'title' | 'description' | 'emptyMessage' | 'loadingMessage'>

/** A chart of days, with its average. */
const daily = (id: string, metric: Metric, dataKeys: readonly SeriesDescription[], words: Words): UsageChart => ({
  id,
  metric,
  dataKeys,
  period: 'day',
  showAverage: true,
  ...words,
})

export const CHARTS: readonly UsageChart[] = [
  {
    ...daily(
      'traffic_usage',
      'total_traffic_kb',
      [series('Network Traffic', 'total_sum', (kilobytes) => Number(kilobytes) / 1024 ** 2, 'GB')],
      {
        title: 'Traffic Usage',
        description: 'Total traffic usage in GB',
        emptyMessage: 'There were no traffic usage data found during this period.',
        loadingMessage: 'Loading traffic data...',
      },
    ),
    showAverage: false,
  },
  {
    ...daily(
      'http_requests_time',
      'http_requests_time_ms',
      [
        series('HTTP Time Max', 'total_max', thousandth, 's'),
        series('HTTP Time Avg', 'total_avg', thousandth, 's'),
        series('HTTP Time Min', 'total_min', thousandth, 's'),
      ],
      {
        title: 'HTTP Requests Duration',
        description: 'Total HTTP duration in milliseconds',
        emptyMessage: 'There were no HTTP requests found during this period.',
        loadingMessage: 'Loading HTTP requests data...',
      },
    ),
    period: 'hour',
  },
  {
    ...daily('http_requests', 'http_requests', thousands('HTTP Requests'), {
      title: 'HTTP Requests',
      description: 'Total number of HTTP requests',
      emptyMessage: 'There were no HTTP requests found during this period.',
      loadingMessage: 'Loading HTTP requests data...',
    }),
    period: 'hour',
  },
  daily('http_error_requests', 'http_requests_error', thousands('HTTP Errors'), {
    title: 'HTTP Error Requests',
    description: 'Total number of HTTP requests returning error codes',
    emptyMessage: 'There were no HTTP error requests found during this period.',
    loadingMessage: 'Loading HTTP error requests data...',
  }),
  daily('precompile_missing', 'precompile_missing', thousands('Cache Miss'), {
    title: 'Precompiled cache miss',
    description: 'Total cache misses of the precompiled BP data',
    emptyMessage: 'There were no flow runs without caching found during this period.',
    loadingMessage: 'Loading runs without cache data...',
  }),
  daily('queue_runs', 'new_queue', thousands('Executed queue Items'), {
    title: 'Executed Queue Items',
    description: 'Total executed queue items',
    emptyMessage: 'There were no executed delayed queue runs found during this period.',
    loadingMessage: 'Loading executed queue items data...',
  }),
  daily('delayed_queue_runs', 'delayed_queue', thousands('Delayed queue Items'), {
    title: 'Delayed Queue Items',
    description: 'Number of queue items delayed',
    emptyMessage: 'There were no registered delayed queue runs found during this period.',
    loadingMessage: 'Loading delayed queue items data...',
  }),
  daily('disk_usage', 'disk_usage_mb', [series('Disk Storage', 'total_avg', wholeGB, 'GB')], {
    title: 'Disk Usage',
    description: 'Total disk size in GB',
    emptyMessage: 'There was no disk usage data found during this period.',
    loadingMessage: 'Loading disk usage data...',
  }),
  daily('db_usage', 'db_usage_mb', [series('Database Size', 'total_avg', wholeGB, 'GB')], {
    title: 'Database Usage',
    description: 'Total database size in GB',
    emptyMessage: 'There was no DB usage data found during this period.',
    loadingMessage: 'Loading database usage data...',
  }),
  daily('bp_executions', 'bp_executions', thousands('Executions'), {
    title: 'Blueprint Executions',
    description: 'Number of blueprints executed within this period',
    emptyMessage: 'There were no BP executions found during this period.',
    loadingMessage: 'Loading blueprint execution data...',
  }),
  daily('bp_trigger_events', 'bp_trigger_events', thousands('Executions'), {
    title: 'Storage Events',
    description: 'Amount of storage events triggered',
    emptyMessage: 'There were no BP trigger events found during this period.',
    loadingMessage: 'Loading blueprint trigger events data...',
  }),
  daily('storage_creates', 'storage_created', thousands('Documents created'), {
    title: 'Storage Document Created',
    description: 'Amount of document created triggered',
    emptyMessage: 'There were no storage document create events found during this period.',
    loadingMessage: 'Loading storage document create events data...',
  }),
  daily('storage_updates', 'storage_updates', thousands('Documents updated'), {
    title: 'Storage Document Updated',
    description: 'Amount of document updated triggered',
    emptyMessage: 'There were no storage document update events found during this period.',
  }),
  daily('storage_deletes', 'storage_delete', thousands('Documents removed'), {
    title: 'Storage Documents Removed',
    description: 'Amount of document removed triggered',
    emptyMessage: 'There were no storage document remove events found during this period.',
    loadingMessage: 'Loading storage document remove events data...',
  }),
  daily('storage_searches', 'storage_search', thousands('Storage searches'), {
    title: 'Storage Search',
    description: 'Amount of ES search queries executed',
    emptyMessage: 'There were no storage search events found during this period.',
    loadingMessage: 'Loading storage search events data...',
  }),
  daily('storage_search_errors', 'storage_search_error', counts('Storage search errors'), {
    title: 'Storage Search Errors',
    description: 'Numbers of errors encountered using the ES search',
    emptyMessage: 'There were no storage search error events found during this period.',
    loadingMessage: 'Loading storage search error events data...',
  }),
  daily('storage_aggregations', 'storage_aggregation', counts('Storage aggregations'), {
    title: 'Storage Aggregations Usage',
    description: 'Amount of aggregations used',
    emptyMessage: 'There were no storage aggregation found during this period.',
    loadingMessage: 'Loading storage aggregation events data...',
  }),
  daily('storage_events', 'event_created', counts('Storage events'), {
    title: 'Storage Events',
    description: 'Shows storage events frequency',
    emptyMessage: 'There were no storage events found during this period.',
    loadingMessage: 'Loading storage events data...',
  }),
  daily('automations_daily', 'automations', thousands('Automations'), {
    title: 'Automation Activity',
    description: 'Shows daily automation execution trends',
    emptyMessage: 'There were no executed automations found during this period.',
    loadingMessage: 'Loading automation activity data...',
  }),
]
