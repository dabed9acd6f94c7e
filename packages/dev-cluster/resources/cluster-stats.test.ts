import { afterAll, beforeAll, expect, it } from 'vitest'
import { SERVING_NODE } from '../logs'
import { INCIDENT, incidentStart } from '../seed/incident'
import { createCluster } from '../server'
import { createStore } from '../store'
import { ask, tokenFor } from '../test-client'

const cluster = createCluster({ address: '127.0.4.14', port: 0, quiet: true })
let token: string
beforeAll(async () => {
  await cluster.start()
  token = await tokenFor(cluster.url)
})
afterAll(() => cluster.stop())

type Bucket = { total_avg: { value: number } }

const HOUR = 3600
/** A second into this hour. */
const to = new Date().setMinutes(0, 1, 0) / 1000
const read = async (path: string, more: object = {}, user = token) => {
  const body = { metric: 'http_requests', from: to - 24 * HOUR, to, key_format: 'HH:00', ...more }
  return (await ask(cluster.url, 'POST', `_system/${path}`, { token: user, body })).body
}

it('answers the same numbers for every window that holds an hour', async () => {
  // Unlike requests, this is measured in every hour.
  const metric = 'cpu_load'
  const day = await read('cluster_stats/hour', { metric })
  expect(day).toHaveLength(24)
  expect(day[0].key_as_string).toMatch(/^\d\d:00$/)
  expect(await read('cluster_stats/hour', { metric, from: to - 3 * HOUR })).toEqual(day.slice(-3))
  // No hour is still to come, and a window without end has one.
  expect(await read('cluster_stats/hour', { metric, to: to + 9 * HOUR })).toEqual(day)
  expect(await read('cluster_stats/hour', { metric, from: 0 })).toHaveLength(2000)
})

it('splits a metric by host and worker or cache', async () => {
  const hosts = await read('cluster_stats_labels/day', { metric: 'cpu_load', label: 'host' })
  const cpu = { metric: 'cpu_load', match_labels: { host: hosts[0] } }
  const series = await read('cluster_stats_series/minute', { ...cpu, from: to - 600 })
  expect(series.map(({ labels, data }: { labels: object; data: [] }) => [labels, data.length])).toEqual(
    ['go', 'node', 'python'].map((worker) => [{ host: hosts[0], worker }, 10]),
  )
})

it("tells last night's incident: errors, slow answers, and one cache that grows on one node", async () => {
  const at = incidentStart(createStore({ seed: '' }))
  const around = async (metric: string, host?: string) => {
    const window = { metric, from: at - 2 * HOUR, to: at + 4 * HOUR, match_labels: { host } }
    const answer = await read(host ? 'cluster_stats_series/hour' : 'cluster_stats/hour', window)
    const all: { name?: string; data: Bucket[] }[] = host ? answer : [{ data: answer }]
    const times = ({ data }: { data: Bucket[] }) => data.at(-1)!.total_avg.value / data[0]!.total_avg.value
    return Object.fromEntries(all.map((one) => [one.name ?? 'all', times(one) > 1.4]))
  }
  expect(await around('http_requests_time_ms')).toEqual({ all: true })
  const quiet = { blueprints: false, sessions: false, value_text_template: false }
  expect(await around('memory_cache_bytes', INCIDENT.node)).toEqual({ ...quiet, documents: true })
  expect(await around('memory_cache_bytes', SERVING_NODE)).toEqual({ ...quiet, documents: false })
  const hours = await read('cluster_stats/hour', { metric: 'http_requests_error', from: at, to: at + 4 * HOUR })
  // The last of them may be this one, which is not over yet.
  const errors: number[] = hours.map((hour: { total_sum: { value: number } }) => hour.total_sum.value)
  expect(Math.max(...errors)).toBeGreaterThan(25)
})

it('ranks the blocks that ran this month, none of them more often than all together', async () => {
  const month = new Date()
  const window = { metric: 'automations', from: new Date(month.getFullYear(), month.getMonth()).getTime() / 1000, to }
  const ranking: { count: number }[] = await read('cluster_stats_data/month', { ...window, from: to, limit: 50 })
  const { total_count } = await read('cluster_stats/monthly_count', window)
  const counts = ranking.map(({ count }) => count)
  expect(counts).toEqual(counts.toSorted((a, b) => b - a))
  expect(counts.reduce((sum, count) => sum + count, 0)).toBeLessThanOrEqual(total_count)
})

it('has nothing newer of nodes that are not up', async () => {
  const now = Math.floor(Date.now() / 1000)
  const lately = (host: string) =>
    read('cluster_stats_series/minute', { metric: 'cpu_load', from: now - 45 * 60, to: now, match_labels: { host } })
  expect([await lately('node-3'), await lately('node-4')]).toEqual([[], []])
})

it('refuses who may not read statistics, and what is no metric', async () => {
  expect(await read('cluster_stats/day', {}, await tokenFor(cluster.url, 'otto'))).toMatchObject({
    error: 'INSUFFICIENT_PERMISSIONS',
  })
  expect(await read('cluster_stats/day', { metric: 'constructor' })).toMatchObject({ fields: ['metric'] })
})
