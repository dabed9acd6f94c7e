import { isObject } from '#libs/values'
import type { Cluster } from '../workshop'
import { groupsOver } from './counting'
import type { Known } from './fields'
import { understood, type Question } from './question'
import { groupsTold, told } from './told'

export interface Reply {
  hits: number
  results: object[]
  masked?: boolean
  [group: string]: unknown
}

/** Where the cluster itself stands. Not everybody may read its settings. */
const zoneOf = (cluster: Cluster): Promise<string | undefined> =>
  cluster.read<{ timezone?: string }>('GET', '_system/node_settings').then(
    ({ timezone }) => timezone,
    () => undefined,
  )

/** Asks for records and groups. What was understood, and what was asked in the end, stands beside the figures. */
export async function answerTo(cluster: Cluster, path: string, question: Question, known: Known) {
  const { query, body, warnings, corrected } = understood(question, known)
  const [reply, time_zone] = await Promise.all([
    cluster.read<Reply>('POST', path, { body, expects: 'hits' }),
    zoneOf(cluster),
  ])
  const groups = Object.keys(query.aggs ?? {})
  const isCounted = groups.every((name) => Object.hasOwn(reply, name))
  const answer = {
    query,
    total: reply.hits,
    results: reply.results.filter(isObject).map(told),
    ...(isCounted && query.aggs && { aggs: Object.fromEntries(groups.map((name) => [name, groupsTold(reply[name])])) }),
    ...(warnings.length > 0 && { warnings }),
    ...(corrected.length > 0 && { auto_corrected: corrected }),
    filters_applied: question.include_removed ? [] : ['removed', 'expired'],
    ...(time_zone && { time_zone }),
    as_of: new Date().toISOString(),
    executed_query: body,
  }
  return { answer, isCounted, isMasked: reply.masked === true }
}

/** The newest records from which groups are worked out here. */
const COUNTED_HERE = 5000

/** Works the groups out of the newest records, for clusters that don't group these. */
export async function countedHere(cluster: Cluster, path: string, { query, executed_query: body }: Answered) {
  const { aggs, ...search } = body
  const newest = { ...search, sort: { '_meta.created': 'desc' }, limit: COUNTED_HERE }
  const { hits, results } = await cluster.read<Reply>('POST', path, { body: newest, expects: 'hits' })
  const records = results as { _meta: { created: number } }[]
  const capped = records.length < hits
  const groups = groupsOver(records, aggs!)
  let partial_dropped = false
  for (const [name, group] of Object.entries(query.aggs!)) {
    // Of the oldest day, say, only a part was read.
    if (!capped || !Object.hasOwn(group as object, 'date_histogram')) continue
    ;(groups[name] as { buckets: unknown[] }).buckets.shift()
    partial_dropped = true
  }
  const counted_here = {
    records: records.length,
    from: records.at(-1)?._meta.created,
    capped,
    of: hits,
    partial_dropped,
  }
  return { aggs: groupsTold(groups), counted_here }
}
type Answered = Awaited<ReturnType<typeof answerTo>>['answer']
