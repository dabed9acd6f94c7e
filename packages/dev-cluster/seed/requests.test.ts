import { expect, it, onTestFinished, vi } from 'vitest'
import type { Blueprint } from '../blueprints/records'
import type { LoggedRequest } from '../history/log'
import { createSite } from '../site'
import type { Stored } from '../store'
import { INCIDENT } from './incident'
import { PROFILES } from './profiles'

vi.setConfig({ testTimeout: 60_000 })

const MINUTE_MS = 60_000

function open(time: string, seed = 'requests') {
  let now = Date.parse(time)
  const site = createSite({ profile: PROFILES[0], seed, now: () => now, quiet: true })
  onTestFinished(() => site.end())
  const { store, tokens, traffic, users } = site.cluster
  const log = store.collection<LoggedRequest>('apihistory')
  return {
    store,
    log,
    async ask<Result>(method: string, path: string, body: object = {}): Promise<Result> {
      const token = tokens.issue(users.all()[0]!)
      return (await site.answer({ method, path, body, token, ip: '' })).result as Result
    },
    /** Lets the time go by, and answers what the cluster was asked meanwhile. */
    async wait(minutes: number): Promise<readonly Stored<LoggedRequest>[]> {
      const { length } = log.all()
      now += minutes * MINUTE_MS
      traffic.quiet(false)
      const hasCome = () => log.all().at(-1)!._meta.created * 1000 > now - 10 * MINUTE_MS
      await expect.poll(hasCome, { timeout: 25_000 }).toBe(true)
      traffic.quiet(true)
      return log.all().slice(length)
    },
  }
}
const fromAffected = ({ uri, ip_country }: LoggedRequest) =>
  uri === INCIDENT.uri && ip_country === INCIDENT.country.toUpperCase()

// Just before the evening's save has been long enough ago, and just after. It never lies a day back.
it.each([
  ['2026-03-03T02:07:00', '04:12'],
  ['2026-03-03T02:09:00', '22:12'],
  ['2026-03-08T15:30:00', '22:12'],
])('has logged last night by %s', (time, firstFailure) => {
  const { log } = open(time)
  const failures = log.all().filter((order) => order.uri === INCIDENT.uri && order.status_code === 500)
  expect(failures.length).toBeGreaterThan(40)
  expect(failures.every(fromAffected)).toBe(true)
  const first = failures[0]!._meta.created
  expect(new Date(first * 1000).toTimeString().slice(0, 5)).toBe(firstFailure)
  expect(first * 1000).toBeGreaterThan(Date.parse(time) - 24 * 60 * MINUTE_MS)
  const later = log.all().filter((order) => fromAffected(order) && order._meta.created >= first)
  expect(later.every(({ status_code }) => status_code === 500)).toBe(true)
})

it('one history goes on after a restart, and ends with the flow that was mended', async () => {
  const first = open('2026-03-04T11:00:00')
  const before = first.log.all()
  const kept = JSON.parse(JSON.stringify(first.store.snapshot()))
  const { ask, log, store, wait } = open('2026-03-04T13:00:00', 'another start')
  store.load(kept)
  const failing = await wait(20)
  expect(log.all().slice(0, before.length)).toEqual(before)
  expect(failing[0]!._meta.created * 1000).toBeLessThan(Date.parse('2026-03-04T11:10:00'))
  expect(failing.filter(fromAffected).every(({ status_code }) => status_code === 500)).toBe(true)

  const { _meta } = store
    .collection<Blueprint>('blueprints')
    .all()
    .find(({ title }) => title === INCIDENT.blueprint)!
  const [latest] = await ask<Stored<{ label: string }>[]>('GET', `blueprints/snapshots/${_meta.guid}`)
  expect(latest!.label).toBe('Spring sale')
  await ask('POST', `blueprints/snapshot/${latest!._meta.guid}/restore`, { confirm: true })
  // Those from before may still be on their way through the old flow.
  const isSince = ({ _meta }: Stored<LoggedRequest>) => _meta.created * 1000 > Date.parse('2026-03-04T13:20:00')
  const orders = (await wait(60)).filter((one) => one.uri === INCIDENT.uri && isSince(one))
  expect(new Set(orders.map(({ ip_country }) => ip_country))).toContain('DK')
  expect(new Set(orders.map(({ status_code }) => status_code))).toEqual(new Set([201]))

  // The chart of the home page, the flow's own traffic and the log tell the same.
  const [to, hour] = [Date.parse('2026-03-04T13:00:00') / 1000, 3600]
  const requests = log.all().filter((one) => one._meta.created >= to - hour && one._meta.created < to)
  const count = async (metric: string) => {
    const window = { metric, from: to - hour, to: to - 1 }
    const [bucket] = await ask<{ total_sum: { value: number } }[]>('POST', '_system/cluster_stats/hour', window)
    return bucket!.total_sum.value
  }
  const failures = requests.filter(({ status_code }) => status_code >= 400)
  expect(await count('http_requests_error')).toBe(failures.length)
  expect(await count('http_requests')).toBe(requests.length - failures.length)
  const path = `blueprintactions/replay-events/${_meta.guid}?hours=24&limit=1000`
  const { events } = await ask<{ events: { error?: string; ts: number }[] }>('GET', path)
  const caught = events.filter(({ error, ts }) => error && ts >= to - hour && ts < to)
  expect(caught).toHaveLength(requests.filter((one) => fromAffected(one) && one.status_code === 500).length)
})
