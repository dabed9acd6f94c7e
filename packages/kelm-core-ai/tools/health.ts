import { count, guid, needed, text, whole } from '../arguments'
import { guidOf, namesOf, readBlueprint, type Blueprint, type Row } from '../cluster/blocks'
import { ClusterError } from '../cluster/client'
import { wordsIn } from '../data/question'
import { told } from '../data/told'
import { defineTool } from '../tool'
import type { Cluster } from '../workshop'

const HOUR = 3600
const DAY = 24 * HOUR
/** Blueprints that are told by name, and lines of the log that are read. */
const MOST_TOLD = 20
const MOST_READ = 500
const ALL = 5000

const HOURS = count('How many hours back runs are counted; 24 when left out.')
const DAYS = whole('How many days back errors are counted; 7 when left out.')

const now = () => Math.floor(Date.now() / 1000)

interface Activity {
  total: number
  buckets: { hour_start: number; count: number }[]
}
const readActivity = async (cluster: Cluster, blueprint_guids: readonly string[], hours: number) =>
  (
    await cluster.read<{ blueprints: Record<string, Activity> }>('POST', 'blueprintactions/activity/bulk', {
      body: { blueprint_guids, hours },
      expects: 'blueprints',
    })
  ).blueprints

const perHour = (activities: readonly Activity[]) => {
  const counts = new Map<number, number>()
  for (const { hour_start, count } of activities.flatMap(({ buckets }) => buckets))
    counts.set(hour_start, (counts.get(hour_start) ?? 0) + count)
  return [...counts].map(([start, count]) => ({ key: start * 1000, count }))
}

interface Stat {
  labels: { action_guid: string }
  count: number
  errors: number
}
/** How often blocks ran, and failed. Null: this account may not read that. */
const readStats = (cluster: Cluster, days: number): Promise<Stat[] | null> =>
  cluster
    .read<Stat[]>('POST', '_system/cluster_stats_data/month', {
      body: { metric: 'automations', from: now() - days * DAY, to: now(), sort: 'count', limit: ALL },
    })
    .catch((error: unknown) => {
      if (error instanceof ClusterError && error.code === 'INSUFFICIENT_PERMISSIONS') return null
      throw error
    })

interface Line {
  _meta: { created: number }
  message?: string
  fn?: string
}

/** Lines of the log, those that differ in numbers alone as one, the most frequent first. */
async function readLog(cluster: Cluster, { hours, fn, query }: { hours: number; fn?: string; query?: string }) {
  const conditions = [
    { range: { '_meta.created': { gte: now() - hours * HOUR } } },
    ...(fn ? [{ term: { 'fn.keyword': fn } }] : []),
    ...(query ? [wordsIn(query)] : []),
  ]
  const { hits: total, results } = await cluster.read<{ hits: number; results: Line[] }>(
    'POST',
    '_system/systemlogs/search',
    {
      body: {
        bool: { filter: conditions },
        sort: { '_meta.created': 'desc' },
        limit: MOST_READ,
        include_hits: true,
      },
      expects: 'hits',
    },
  )
  const groups = new Map<string, { message: string; fn: string; count: number; last: number }>()
  for (const { _meta, message = '', fn: block = '' } of results) {
    const key = `${block}\n${message.replace(/[0-9a-f]{8,}|\d+/gi, '#')}`
    const group = groups.get(key) ?? {
      message: told(message) as string,
      fn: block,
      count: 0,
      last: _meta.created * 1000,
    }
    groups.set(key, { ...group, count: group.count + 1 })
  }
  return { total, read: results.length, groups: [...groups.values()].toSorted((a, b) => b.count - a.count) }
}

export const healthTools = [
  defineTool({
    name: 'flow_health',
    description:
      'Tells how a flow is doing: how often it was started hour by hour, how often its blocks ran and failed, and what the log of the whole cluster repeats.',
    args: { blueprintGuid: needed(guid('The blueprint.')), hours: HOURS, days: DAYS },
    async run({ blueprintGuid, hours = 24, days = 7 }, { cluster }) {
      const [{ record, rows }, activity, stats, log] = await Promise.all([
        readBlueprint(cluster, blueprintGuid),
        readActivity(cluster, [blueprintGuid], hours),
        readStats(cluster, days),
        readLog(cluster, { hours }),
      ])
      const names = namesOf(rows)
      const own = activity[blueprintGuid] ?? { total: 0, buckets: [] }
      const blocks = stats?.flatMap(({ labels, count: runs, errors }) => {
        const name = names.get(labels.action_guid)
        return name ? [{ name, runs, errors }] : []
      })
      const execution = blocks && {
        total_runs: blocks.reduce((sum, { runs }) => sum + runs, 0),
        total_errors: blocks.reduce((sum, { errors }) => sum + errors, 0),
        window_days: days,
        blocks,
      }
      return {
        title: record.title,
        activity: { total_triggers: own.total, window_hours: hours, per_hour: perHour([own]) },
        ...(execution ? { execution } : { note: "The operator's account may not read statistics on this cluster." }),
        engine_errors: log.groups.map(({ message, count }) => ({ message, count })),
      }
    },
  }),
  defineTool({
    name: 'blueprints_activity',
    description: 'Tells which flows run most, how many runs there are hour by hour, and in which flows blocks fail.',
    args: { hours: HOURS, days: DAYS },
    async run({ hours = 24, days = 7 }, { cluster }) {
      const all = await cluster.read<Blueprint[]>('POST', 'blueprints/search', {
        body: { fields: ['title'], limit: -1 },
      })
      const titles = new Map(all.map(({ _meta, title }) => [_meta.guid, title]))
      const [activity, stats] = await Promise.all([
        readActivity(cluster, [...titles.keys()], hours),
        readStats(cluster, days),
      ])
      const busy = Object.entries(activity)
        .filter(([, { total }]) => total > 0)
        .toSorted(([, a], [, b]) => b.total - a.total)
      return {
        blueprints: all.length,
        with_traffic: busy.length,
        window_hours: hours,
        busiest: busy
          .slice(0, MOST_TOLD)
          .map(([blueprint, { total }]) => ({ title: titles.get(blueprint), count: total })),
        per_hour: perHour(Object.values(activity)),
        failures: stats ? await failuresOf(cluster, stats) : [],
        failures_unread: stats ? [] : [...titles.keys()],
        failures_window_days: days,
      }
    },
  }),
  defineTool({
    name: 'engine_errors',
    description: "Tells what the cluster's log says, repeats as one, the most frequent first.",
    args: {
      hours: whole('How many hours back; 24 when left out.'),
      fn: text('Only lines of this kind of block or service, as the answer names it in `fn`.'),
      query: text('Whole words that have to be in a line.'),
      blueprintGuid: guid('The log does not know blueprints: the answer is about all of them.'),
      actionGuid: guid('The log does not know blocks: the answer is about all of them.'),
    },
    async run({ hours = 24, blueprintGuid, actionGuid, ...wanted }, { cluster }) {
      const ignored = { ...(blueprintGuid && { blueprintGuid }), ...(actionGuid && { actionGuid }) }
      const log = await readLog(cluster, { hours, ...wanted })
      return { ...log, ...(Object.keys(ignored).length > 0 && { filter_ignored: ignored }) }
    },
  }),
]

/** The errors of blocks by blueprint, the most first. */
async function failuresOf(cluster: Cluster, stats: readonly Stat[]) {
  const failed = new Map(
    stats.filter(({ errors }) => errors > 0).map(({ labels, errors }) => [labels.action_guid, errors]),
  )
  if (failed.size === 0) return []
  const rows = await cluster.read<Row[]>('POST', 'blueprintactions/search', {
    body: {
      bool: { filter: [{ terms: { '_meta.guid.keyword': [...failed.keys()] } }] },
      fields: ['blueprint_title', 'blueprint_guid'],
      limit: -1,
    },
  })
  const flows = new Map<string, { title: unknown; errors: number }>()
  for (const row of rows) {
    const flow = flows.get(row.blueprint_guid) ?? { title: row.blueprint_title, errors: 0 }
    flows.set(row.blueprint_guid, { ...flow, errors: flow.errors + failed.get(guidOf(row))! })
  }
  return [...flows.values()].toSorted((a, b) => b.errors - a.errors)
}
