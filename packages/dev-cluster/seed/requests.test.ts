import { expect, it, vi } from 'vitest'
import { createCluster } from '../server'
import { DAY } from '../store'
import { ask, play, tokenFor } from '../test-client'
import { INCIDENT } from './incident'

vi.setConfig({ testTimeout: 20_000 })

// Just before the evening's save has been long enough ago, and just after. It never lies a day back.
it.each([
  ['2026-03-03T02:07:00', '04:12'],
  ['2026-03-03T02:09:00', '22:12'],
  ['2026-03-08T15:30:00', '22:12'],
])('has logged last night by %s', async (time, firstFailure) => {
  const cluster = createCluster({ address: '127.0.4.19', port: 0, quiet: true })
  await cluster.start()
  const token = await tokenFor(cluster.url)
  const now = Date.parse(time)
  await play(cluster.url, 'reset', { now })
  const find = async (body: object) => (await ask(cluster.url, 'POST', 'apihistory/search', { token, body })).body
  const since = (seconds: number) => ({ range: { '_meta.created': { gt: now / 1000 - seconds } } })

  expect(await find({ count: true })).toBe(3000)
  expect(await find({ count: true, bool: { must: [since(DAY)] } })).toBe(600)

  const orders = { uri: INCIDENT.uri, method: INCIDENT.method }
  const rows: { ip_country: string; status_code: number; _meta: { created: number } }[] = await find({
    term: orders,
    sort: { '_meta.created': 'asc' },
    limit: -1,
  })
  const affected = rows.filter(({ ip_country }) => ip_country === INCIDENT.country.toUpperCase())
  const first = affected.findIndex(({ status_code }, i) => status_code === 500 && affected[i + 1]?.status_code === 500)
  const failingSince = affected[first]!._meta.created
  expect(new Date(failingSince * 1000).toTimeString().slice(0, 5)).toBe(firstFailure)
  expect(failingSince).toBeGreaterThan(now / 1000 - DAY)
  expect(affected.slice(first).every(({ status_code }) => status_code === 500)).toBe(true)
  expect(affected.length - first).toBeGreaterThan(40)
  const others = rows.filter((row) => !affected.includes(row) && row.status_code === 500)
  expect(others.length).toBeLessThan(5)
  await cluster.stop()
})
