import { afterAll, beforeAll, expect, it } from 'vitest'
import { createCluster } from '../server'
import { ask, tokenFor } from '../test-client'

const cluster = createCluster({ address: '127.0.4.14', port: 0, quiet: true })
let token: string
beforeAll(async () => {
  await cluster.start()
  token = await tokenFor(cluster.url)
})
afterAll(() => cluster.stop())

const HOUR = 3600
/** A second into this hour. */
const to = Math.floor(Date.now() / 1000 / HOUR) * HOUR + 1
const read = async (path: string, more: object = {}, user = token) => {
  const body = { metric: 'http_requests', from: to - 24 * HOUR, to, key_format: 'HH:00', ...more }
  return (await ask(cluster.url, 'POST', `_system/${path}`, { token: user, body })).body
}

it('answers the same numbers for every window that holds an hour', async () => {
  const day = await read('cluster_stats/hour')
  expect(day).toHaveLength(24)
  expect(day[0].key_as_string).toMatch(/^\d\d:00$/)
  expect(await read('cluster_stats/hour', { from: to - 3 * HOUR })).toEqual(day.slice(-3))
  // No hour is still to come, and a window without end has one.
  expect(await read('cluster_stats/hour', { to: to + 9 * HOUR })).toEqual(day)
  expect(await read('cluster_stats/hour', { from: 0 })).toHaveLength(2000)
})

it('splits a metric by host and worker or cache', async () => {
  const hosts = await read('cluster_stats_labels/day', { metric: 'cpu_load', label: 'host' })
  const cpu = { metric: 'cpu_load', match_labels: { host: hosts[0] } }
  const series = await read('cluster_stats_series/minute', { ...cpu, from: to - 600 })
  expect(series.map(({ labels, data }: { labels: object; data: [] }) => [labels, data.length])).toEqual(
    ['go', 'node', 'python'].map((worker) => [{ host: hosts[0], worker }, 10]),
  )
})

it('refuses who may not read statistics, and what is no metric', async () => {
  expect(await read('cluster_stats/day', {}, await tokenFor(cluster.url, 'otto'))).toMatchObject({
    error: 'INSUFFICIENT_PERMISSIONS',
  })
  expect(await read('cluster_stats/day', { metric: 'constructor' })).toMatchObject({ fields: ['metric'] })
})
