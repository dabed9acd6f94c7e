import { listOf, numberOf, recordsIn, valueAt, type Row } from '#components/format/row'
import { textOf } from '#libs/values'
import type { StatsBucket } from '#components/chart/series'
import { createClusterStats, DAY, secondsFromNow, type Metric, type Request } from '../monitoring/cluster-stats'

/** A blueprint that somebody worked on. */
export interface Activity {
  guid: string
  title: string
  /** Unix seconds */
  last_time: number
  /** The name of the person. */
  name: string
}

export interface TrafficHour extends StatsBucket {
  error_count: number
  all_count: number
}

const CHANGE_TYPES = ['created', 'updated', 'removed']

export function createHomeRequests(request: Request) {
  const stats = createClusterStats(request)
  const records = async (path: string, body: object) => recordsIn(await request('POST', path, { body }))

  const lastDay = (metric: Metric) =>
    stats.buckets('hour', { metric, from: secondsFromNow(-1, DAY), to: secondsFromNow(), key_format: 'HH:00' })

  return {
    /** Does the account lack a second factor? */
    async check2FATokens(): Promise<boolean> {
      const methods = await request('GET', 'twofactorauth')
      return listOf(methods).length === 0
    },

    async getAllPeopleInBlueprints(): Promise<Activity[]> {
      const isRecent = { range: { '_meta.updated': { gte: secondsFromNow(-14, DAY) } } }
      const body = { bool: { must: [{ exists: { field: 'blueprints.title' } }, isRecent] } }
      const people = await records('blueprintactivity/search', body)
      return people
        .filter(({ user_guid }) => user_guid)
        .flatMap(({ name, blueprints }) =>
          recordsIn(blueprints).map(({ guid, title, last_time }) => ({
            guid: textOf(guid),
            title: textOf(title),
            last_time: numberOf(last_time),
            name: textOf(name),
          })),
        )
    },

    getBlueprintHints: (): Promise<Row[]> => records('_system/hints/search', { disable_cache: true }),

    getBlueprintChanges: (): Promise<Row[]> =>
      records('blueprintchanges/search', {
        limit: 10,
        bool: { must: [{ terms: { 'type.keyword': CHANGE_TYPES } }] },
        sort: { '_meta.created': 'desc' },
      }),

    /** The requests of the last 24 hours. The cluster counts failed ones apart from the others. */
    async getGraphData(): Promise<TrafficHour[]> {
      const hours = await lastDay('http_requests')
      const errors = new Map((await lastDay('http_requests_error')).map((hour) => [hour.key, countOf(hour)]))
      return hours.map((hour) => {
        const error_count = errors.get(hour.key) ?? 0
        return { ...hour, error_count, all_count: countOf(hour) + error_count }
      })
    },
  }
}

const countOf = (hour: StatsBucket) => numberOf(valueAt(hour, 'total_sum.value'))
