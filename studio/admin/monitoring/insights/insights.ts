import { numberOf, recordsIn, valueAt, type Row } from '#components/format/row'
import { isObject, textOf } from '#libs/values'
import dayjs from 'dayjs'
import utc from 'dayjs/plugin/utc'
import { requestPath } from '../request-address'

dayjs.extend(utc)

/** The requests with one method to one address. */
export interface EndpointStats {
  key: string
  method: string
  path: string
  successful: number
  failed: number
  /** The sum of all durations, in milliseconds. */
  totalDuration: number
  avgDuration: number
  /** The last 24 hours; the last entry is the hour that ends now. */
  hourlyRequests: number[]
}

export interface Insights {
  /** The busiest first. */
  endpoints: readonly EndpointStats[]
  read: number
  /** The number of all requests. Only the newest `read` of them are counted. */
  found: number
  successful: number
  failed: number
  avgDuration: number
  slowest: number
  hourly: readonly { label: string; count: number }[]
}

const HOURS = 24
const HOUR = 3600
const MOST = 1000

/** The search for the requests between two times in unix seconds, newest first. */
export const searchBody = (start: number, end: number) => ({
  request_cache: true,
  sort: { '_meta.created': ['desc'] },
  bool: { must: [{ range: { '_meta.created': { gte: start, lte: end } } }] },
  include_removed: false,
  limit: MOST,
  include_hits: true,
  fields: ['method', 'uri', 'status_code', 'duration', '_meta.created'],
})

const isSuccess = (status: unknown) => numberOf(status) >= 200 && numberOf(status) < 400
const noRequests = () => Array<number>(HOURS).fill(0)

export function processResults(answer: unknown, now = Date.now() / 1000): Insights {
  const requests = recordsIn(isObject(answer) ? answer.results : answer)
  const groups = new Map<string, EndpointStats>()
  const hours = noRequests()
  let slowest = 0
  for (const request of requests) {
    const group = groupOf(groups, request)
    const duration = numberOf(request.duration)
    group[isSuccess(request.status_code) ? 'successful' : 'failed']++
    group.totalDuration += duration
    slowest = Math.max(slowest, duration)
    const slot = HOURS - 1 - Math.floor((now - numberOf(valueAt(request, '_meta.created'))) / HOUR)
    if (slot in hours) {
      hours[slot]!++
      group.hourlyRequests[slot]!++
    }
  }

  const endpoints = [...groups.values()].toSorted((a, b) => countOf(b) - countOf(a))
  for (const group of endpoints) group.avgDuration = Math.round(group.totalDuration / countOf(group))
  const sum = (figure: 'successful' | 'failed' | 'totalDuration') =>
    endpoints.reduce((total, group) => total + group[figure], 0)
  return {
    endpoints,
    read: requests.length,
    found: Math.max(requests.length, isObject(answer) ? numberOf(answer.hits) : 0),
    successful: sum('successful'),
    failed: sum('failed'),
    avgDuration: Math.round(sum('totalDuration') / (requests.length || 1)),
    slowest,
    hourly: hours.map((count, slot) => {
      const hour = dayjs.unix(now - (HOURS - 1 - slot) * HOUR)
      return { label: hour.format('HH:00'), count }
    }),
  }
}

function groupOf(groups: Map<string, EndpointStats>, request: Row): EndpointStats {
  const method = textOf(request.method).toUpperCase() || 'GET'
  const path = requestPath(request.uri)
  const key = `${method}:${path}`
  const figures = { successful: 0, failed: 0, totalDuration: 0, avgDuration: 0 }
  const group = groups.get(key) ?? { key, method, path, ...figures, hourlyRequests: noRequests() }
  groups.set(key, group)
  return group
}

const countOf = ({ successful, failed }: EndpointStats) => successful + failed

export function applyFilters(endpoints: readonly EndpointStats[], text: string, chosen: string): EndpointStats[] {
  const wanted = text.toLowerCase()
  return endpoints.filter(
    ({ method, path }) =>
      (!chosen || method === chosen) && [method, path].some((one) => one.toLowerCase().includes(wanted)),
  )
}

/** Thousands as "1.50k", millions as "2.35m". */
export function formatNumber(value: number): string {
  if (value >= 1_000_000) return `${(value / 1_000_000).toFixed(2)}m`
  return value >= 1000 ? `${(value / 1000).toFixed(2)}k` : value.toLocaleString('en-US')
}

export const formatDuration = (ms: number): string => (ms > 1000 ? `${(ms / 1000).toFixed(2)}s` : `${ms}ms`)

export function getDurationClass(ms: number): string {
  if (ms === 0) return ''
  if (ms < 50) return 'duration-fast'
  if (ms < 200) return 'duration-normal'
  return ms < 1000 ? 'duration-slow' : 'duration-very-slow'
}

export const formatDateRange = (start: number, end: number): string =>
  [start, end].map((time) => `${dayjs.unix(time).utc().format('MMM D, ha')} (UTC)`).join(' - ')

const METHOD_COLORS: Readonly<Record<string, string>> = {
  GET: 'var(--info)',
  POST: 'var(--ok)',
  PUT: '#c7a6ff',
  PATCH: '#c7a6ff',
  DELETE: 'var(--bad)',
}
export const methodColor = (method: string): string | undefined => METHOD_COLORS[method]
