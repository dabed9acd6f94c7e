import { numberOf, recordsIn, type Row } from '#components/format/row'
import { Format } from '#core/text/format'
import { isObject, textOf } from '#libs/values'
import dayjs from 'dayjs'
import { requestPath } from '../request-address'

/** The number of requests with one value, such as a country. */
export interface Count {
  value: string
  count: number
}

/** Counts of the newest requests. Only `read` of the `found` ones were counted. */
export interface Counted {
  counts: readonly Count[]
  read: number
  found: number
}

export const PERIODS = [
  { value: '7d', label: '7d' },
  { value: '30d', label: '30d' },
  { value: '90d', label: '90d' },
  { value: 'ytd', label: 'YTD' },
] as const
export type Period = (typeof PERIODS)[number]['value']

const DAYS: Partial<Record<Period, number>> = { '7d': 7, '30d': 30, '90d': 90 }
const DAY = 86_400
const MOST = 5000
const MOST_URIS = 50
const MOST_CITIES = 100

/** The beginning of a period that ends now, in unix seconds. */
function startOf(period: Period): number {
  const now = dayjs()
  const days = DAYS[period]
  return days ? now.unix() - days * DAY : now.startOf('year').unix()
}

/** The dates of a period, as "Nov 30, 2026 - Dec 30, 2026". */
export const rangeText = (period: Period): string =>
  [dayjs.unix(startOf(period)), dayjs()].map((day) => day.format('MMM D, YYYY')).join(' - ')

/** Counts the values of a field, the most frequent first. Equally frequent ones stay in order. */
export function countBy(records: readonly Row[], field: string): Count[] {
  const counts = new Map<string, number>()
  for (const record of records) {
    const value = textOf(record[field])
    if (value) counts.set(value, (counts.get(value) ?? 0) + 1)
  }
  return [...counts].map(([value, count]) => ({ value, count })).toSorted((a, b) => b.count - a.count)
}

/** Counts addresses as they are shown. Two that differ in their query alone are one. */
const countPaths = (records: readonly Row[]): Count[] =>
  countBy(
    records.map(({ uri }) => ({ uri: uri && requestPath(uri) })),
    'uri',
  ).slice(0, MOST_URIS)

export const sumOf = (counts: readonly Count[]): number => counts.reduce((sum, { count }) => sum + count, 0)

/** The colours for few requests to many. On a dark page the lighter tones would shine most, so they are held back. */
export const HEAT = ['rgb(147 197 253 / 0.4)', 'rgb(96 165 250 / 0.62)', 'rgb(59 130 246 / 0.85)', '#2563eb'] as const

/** The step of a country by its share in the busiest one's count, or -1 without requests. */
export const heatOf = (count: number, busiest: number): number =>
  count > 0 ? Math.min(Math.floor((4 * count) / busiest), 3) : -1

export const formatNumber = (value: number): string => Format.number(value, 1, 0, 'dot')

export const percent = (count: number, total: number): string => `${((100 * count) / (total || 1)).toFixed(2)}%`

type Request = (method: string, path: string, options: { body: unknown }) => Promise<unknown>

/** Counts requests in the cluster's log. The cluster answers them record by record. */
export function createTrafficCounts(request: Request) {
  async function newest(period: Period, fields: string[], ...clauses: object[]) {
    const range = { '_meta.created': { gte: startOf(period), lte: dayjs().unix() } }
    const body = {
      limit: MOST,
      sort: { '_meta.created': ['desc'] },
      bool: { must: [{ range }, ...clauses] },
      fields,
      include_hits: true,
      include_removed: false,
    }
    const answer = await request('POST', 'apihistory/search', { body })
    const records = recordsIn(isObject(answer) ? answer.results : answer)
    const found = Math.max(records.length, isObject(answer) ? numberOf(answer.hits) : 0)
    const counted = (counts: readonly Count[]): Counted => ({ counts, read: records.length, found })
    return { records, counted }
  }

  return {
    async countries(period: Period): Promise<Counted> {
      const { records, counted } = await newest(period, ['ip_country'], { exists: { field: 'ip_country' } })
      const codes = records.map(({ ip_country }) => ({ ip_country: textOf(ip_country).toLowerCase() }))
      return counted(countBy(codes, 'ip_country'))
    },

    async country(period: Period, ip_country: string): Promise<{ uris: Counted; cities: Counted }> {
      const { records, counted } = await newest(period, ['uri', 'ip_city'], { term: { ip_country } })
      return {
        uris: counted(countPaths(records)),
        cities: counted(countBy(records, 'ip_city').slice(0, MOST_CITIES)),
      }
    },

    async city(period: Period, ip_country: string, ip_city: string): Promise<Counted> {
      const { records, counted } = await newest(period, ['uri'], { term: { ip_country } }, { term: { ip_city } })
      return counted(countPaths(records))
    },
  }
}
