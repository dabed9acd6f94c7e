import dayjs, { type Dayjs } from 'dayjs'
import { ApiError } from '../errors'
import { hasFailed } from '../history/log'
import { createPastRuns } from '../history/runs'
import { requirePermission } from '../rights'
import { recordIn, type Answer, type Call, type Resource } from '../routes'
import { createMeasure, joined, METRICS, NOTHING, type SeriesLabels, type Summary } from '../seed/metrics'
import { HOUR, MINUTE } from '../store'
import type { ClusterNode } from './nodes'

const PERIODS = ['minute', 'hour', 'day'] as const
type Period = (typeof PERIODS)[number]

/** The most periods of an answer, more than any page draws. A longer window loses its beginning. */
const MOST_BUCKETS = 2_000
/** A node that is gone from the list of nodes, and still in the statistics. */
const FORMER_HOST = 'node-4'

interface Query {
  metric: string
  from: number
  to: number
  format: string
  body: Record<string, unknown>
}

function queryIn(call: Call): Query {
  const body = recordIn(call)
  const { metric, from, to, key_format = 'DD/MM' } = body
  const wrong = [
    ...(typeof metric === 'string' && Object.hasOwn(METRICS, metric) ? [] : ['metric']),
    ...(Number.isFinite(from) ? [] : ['from']),
    ...(Number.isFinite(to) ? [] : ['to']),
  ]
  if (wrong.length > 0) throw new ApiError('INVALID_BODY', { fields: wrong })
  // Pages write the day of the month as "dd".
  const format = String(key_format).replace('dd', 'DD')
  return { metric: metric as string, from: from as number, to: to as number, format, body }
}

function periodIn({ params }: Call): Period {
  const period = PERIODS.find((name) => name === params.period)
  if (!period) throw new ApiError('ROUTE_NOT_FOUND')
  return period
}

/** What the cluster measured, summarised. */
export const clusterStats: Resource = ({ store }) => {
  const nodes = store.collection<ClusterNode>('nodes')
  const measure = createMeasure(store)
  const past = createPastRuns(store)

  /** The periods that begin within the window, up to now. */
  function startsIn({ from, to }: Query, period: Period): Dayjs[] {
    const last = dayjs.unix(Math.min(to, store.seconds()))
    const first = dayjs.unix(Math.max(from, last.subtract(MOST_BUCKETS, period).unix()))
    const starts: Dayjs[] = []
    let start = first.startOf(period)
    if (start.isBefore(first)) start = start.add(1, period)
    for (; !start.isAfter(last); start = start.add(1, period)) starts.push(start)
    return starts
  }

  function summaryOf(metric: string, start: Dayjs, period: Period, series?: SeriesLabels): Summary {
    if (series && start.unix() > lastSeen(series.labels.host)) return NOTHING
    if (period !== 'day') return measure(metric, start.unix(), period, series)
    const hours = Array.from({ length: 24 }, (_, hour) => start.add(hour, 'hour').unix())
    const past = hours.filter((hour) => hour <= store.seconds())
    return past.map((hour) => measure(metric, hour, 'hour', series)).reduce(joined, NOTHING)
  }

  const bucketsOf = (query: Query, period: Period, series?: SeriesLabels) =>
    startsIn(query, period).flatMap((start) => {
      const { count, sum, max, min } = summaryOf(query.metric, start, period, series)
      if (count === 0) return []
      return {
        key: start.valueOf(),
        key_as_string: start.format(query.format),
        total_sum: { value: sum },
        total_avg: { value: sum / count },
        total_max: { value: max },
        total_min: { value: min },
      }
    })

  const hosts = () => [...nodes.all().map(({ host }) => host), FORMER_HOST]

  /** When a host that doesn't run reported last. */
  function lastSeen(host: string): number {
    const began = nodes.all()[0]?._meta.created ?? 0
    if (host === FORMER_HOST) return began - 3 * HOUR
    return nodes.all().some((node) => node.host === host && node.state !== 'up') ? began - 50 * MINUTE : Infinity
  }

  function seriesOf(query: Query, period: Period) {
    const { label = 'worker', values = ['go'] } = METRICS[query.metric]!.series ?? {}
    const wanted = Object.entries((query.body.match_labels as Record<string, string> | undefined) ?? {})
    const all = hosts().flatMap((host) =>
      values.map((value): SeriesLabels =>
        label === 'cache' ? { name: value, labels: { host, worker: 'go' } } : { labels: { host, worker: value } },
      ),
    )
    return all
      .filter(({ labels }) => wanted.every(([key, value]) => labels[key as keyof typeof labels] === value))
      .map((one) => ({ ...one, data: bucketsOf(query, period, one) }))
      .filter(({ data }) => data.length > 0)
  }

  function totalsOf(query: Query): Summary {
    return startsIn(query, 'day')
      .map((start) => summaryOf(query.metric, start, 'day'))
      .reduce(joined, NOTHING)
  }

  /** Which blocks ran most in the window, as far as the log goes back. One without length means this month. */
  function ranking({ from, to, body }: Query) {
    const now = store.seconds()
    const [begin, end] = from < to ? [from, to] : [dayjs.unix(now).startOf('month').unix(), now]
    return past
      .starts()
      .map((start) => {
        const runs = past.of(start, begin, end)
        const errors = runs.filter(({ request }) => request && hasFailed(request)).length
        return { labels: { action_guid: start.block._meta.guid }, count: runs.length, errors }
      })
      .filter((entry) => entry.count > 0)
      .toSorted((a, b) => b.count - a.count)
      .slice(0, Number(body.limit ?? 50))
  }

  const reads =
    (answer: (query: Query, call: Call) => unknown): Answer =>
    (call) => {
      requirePermission(call.user, 'system_cluster_stats')
      return answer(queryIn(call), call)
    }

  return {
    'POST _system/cluster_stats/:period': reads((query, call) => bucketsOf(query, periodIn(call))),
    'POST _system/cluster_stats/monthly_count': reads((query) => {
      const { count, sum } = totalsOf(query)
      return { total_count: count, total_sum: sum, average_value: count ? sum / count : 0 }
    }),
    'POST _system/cluster_stats_series/:period': reads((query, call) => seriesOf(query, periodIn(call))),
    'POST _system/cluster_stats_labels/day': reads(({ body }) => (body.label === 'host' ? hosts() : [])),
    'POST _system/cluster_stats_data/month': reads(ranking),
  }
}
