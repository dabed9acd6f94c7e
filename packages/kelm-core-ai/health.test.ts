import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { createCluster } from '../dev-cluster/server'
import { ask, tokenFor } from '../dev-cluster/test-client'
import { openAgent, type Agent } from './test-agent'

vi.setConfig({ testTimeout: 30_000 })
const cluster = createCluster({ address: '127.0.23.5', port: 0, quiet: true })
const DAYS = 5

// oxlint-disable-next-line typescript/no-explicit-any
type Row = Record<string, any>

let agent: Agent
let token: string
let flows: Row[]

beforeAll(async () => {
  await cluster.start()
  token = await tokenFor(cluster.url)
  agent = openAgent(cluster.url, token)
  flows = (await ask(cluster.url, 'POST', 'blueprints/search', { token, body: { limit: -1 } })).body
})
afterAll(() => cluster.stop())

/** What started a flow, as its traffic shows it. */
const startsOf = async ({ _meta }: Row, hours: number): Promise<Row[]> =>
  (await ask(cluster.url, 'GET', `blueprintactions/replay-events/${_meta.guid}?hours=${hours}&limit=99999`, { token }))
    .body.events

it("tells a flow's runs and errors as its traffic has them", async () => {
  const intake = flows.find(({ title }) => title === 'Order intake')!
  const health = await agent.call('flow_health', { blueprintGuid: intake._meta.guid, hours: 30, days: DAYS })
  expect(health).toMatchObject({
    title: 'Order intake',
    activity: { window_hours: 30 },
    execution: { window_days: DAYS },
  })
  const { activity, execution } = health
  const first = activity.per_hour[0].key / 1000
  const starts = (await startsOf(intake, 31)).filter(({ ts }) => ts >= first)
  const hours = activity.per_hour.map(
    ({ key }: Row) => starts.filter(({ ts }) => ts - (ts % 3600) === key / 1000).length,
  )
  expect(activity.per_hour.map(({ count }: Row) => count)).toEqual(hours)
  expect(activity.total_triggers).toBe(starts.length)
  expect(starts.length).toBeGreaterThan(20)

  const failed = (await startsOf(intake, DAYS * 24)).filter(({ error }) => error)
  expect([execution.total_errors, failed.length > 5]).toEqual([failed.length, true])
  const { blocks } = execution
  expect(blocks.reduce((sum: number, { errors }: Row) => sum + errors, 0)).toBe(execution.total_errors)
})

it('ranks all flows by their runs, and those with errors by these', async () => {
  const all = await agent.call('blueprints_activity', { hours: 24, days: DAYS })
  const counts: [title: string, runs: number, errors: number][] = []
  for (const flow of flows) {
    const health = await agent.call('flow_health', { blueprintGuid: flow._meta.guid, hours: 24, days: DAYS })
    counts.push([flow.title, health.activity.total_triggers, health.execution.total_errors])
  }
  const ranked = (by: 1 | 2) => Object.fromEntries(counts.filter((one) => one[by] > 0).map((one) => [one[0], one[by]]))
  expect(Object.fromEntries(all.busiest.map(({ title, count }: Row) => [title, count]))).toEqual(ranked(1))
  expect(Object.fromEntries(all.failures.map(({ title, errors }: Row) => [title, errors]))).toEqual(ranked(2))
  expect(all).toMatchObject({ blueprints: flows.length, with_traffic: all.busiest.length, failures_unread: [] })
  const runs = all.per_hour.reduce((sum: number, { count }: Row) => sum + count, 0)
  expect(runs).toBe(counts.reduce((sum, [, count]) => sum + count, 0))
})

it('names the flows whose errors this account may not read', async () => {
  const otto = openAgent(cluster.url, await tokenFor(cluster.url, 'otto'))
  const { failures, failures_unread, with_traffic } = await otto.call('blueprints_activity')
  expect([failures, failures_unread.length, with_traffic > 0]).toEqual([[], flows.length, true])
})

it('gathers what the log repeats, and says that it knows no flows', async () => {
  const body = { limit: -1, term: { fn: 'queue.claim' } }
  const lines = (await ask(cluster.url, 'POST', '_system/systemlogs/search', { token, body })).body
  const guid = flows[0]!._meta.guid
  const log = await agent.call('engine_errors', { hours: 9999, fn: 'queue.claim', blueprintGuid: guid })
  expect(log).toMatchObject({ total: lines.length, read: lines.length, filter_ignored: { blueprintGuid: guid } })
  const last = Math.max(...lines.map(({ _meta }: Row) => _meta.created)) * 1000
  expect(log.groups).toEqual([{ message: lines[0].message, fn: 'queue.claim', count: lines.length, last }])
})
