/*
 * Sends scripted tool calls through the assistant and checks the charts that come out against the
 * orders read from the cluster. Each use of eventsOf starts a conversation, waits for its turn to
 * end and returns its events, from which chartsIn takes the charts. All tests share one cluster
 * and one studio page, opened in beforeAll. The first test recounts the orders by hand; the second
 * expects refused calls and no chart.
 */
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { StoredEvent } from '../libs/assistant/events'
import { historyOf, untilReady } from './support/conversations'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio, until } from './support/studio'

// From a question to its chart: an engine asks the cluster, and the studio draws what that has answered.
let cluster: Awaited<ReturnType<typeof startCluster>>
let page: Frame

beforeAll(async () => {
  // The operator's clocks change twice a year.
  vi.stubEnv('TZ', 'Europe/Amsterdam')
  cluster = await startCluster(ownAddress())
  const studio = await startStudio(newDataDir(), { program: 'dev-host.js' })
  // Who may read less than everything.
  page = (await studio.open(cluster, 'home', 'ines')) as Frame
  await untilReady(page, cluster.host)
})
afterAll(cleanUp)

/**
 * Gives one line of the script, such as: call mcp__studio__storage_query {"storage":"orders"}.
 * JSON.stringify escapes line breaks, so joining calls with a line break keeps one call to a line.
 */
const call = (tool: string, args: object) => `call mcp__studio__${tool} ${JSON.stringify(args)}`

/** What happens in a conversation of its own while an engine makes these calls. */
async function eventsOf(...calls: string[]): Promise<StoredEvent[]> {
  // The function runs inside the page and sees nothing of this scope, so host and text are passed
  // as arguments.
  const sent = await page.evaluate(
    ([host, text]) => kelmDesktop!.assistantSend(host!, '', text!, null, ''),
    [cluster.host, calls.join('\n')],
  )
  if (!sent.ok) throw new Error(JSON.stringify(sent))
  // A null makes until ask again. The events count as complete only once "turn-done" is among
  // them.
  return until(async () => {
    const events = await historyOf(page, cluster.host, sent.conversation)
    return events.some(({ type }) => type === 'turn-done') ? events : null
  })
}
const chartsIn = (events: StoredEvent[]) => events.flatMap((event) => (event.type === 'chart' ? [event.chart!] : []))

interface Order {
  _meta: { created: number }
  status: string
}
/** Counts by hand what the cluster has grouped. */
function countBy(orders: readonly Order[], keyOf: (order: Order) => string | number) {
  const counts = new Map<string | number, number>()
  for (const order of orders) counts.set(keyOf(order), (counts.get(keyOf(order)) ?? 0) + 1)
  return counts
}
/**
 * Turns seconds into milliseconds and goes back to local midnight, the key of a day's bucket.
 * Subtracting from the clock time would be wrong twice a year: noon on a day of 23 hours is only
 * 11 hours after its midnight.
 */
const midnightBefore = ({ _meta }: Order): number => new Date(_meta.created * 1000).setHours(0, 0, 0, 0)

it('a chart has the figures of the cluster, on days of 23 and 25 hours too', async () => {
  const aggs = {
    by_status: { terms: { field: 'status' } },
    by_day: { date_histogram: { field: '_meta.created', calendar_interval: 'day' } },
  }
  const counts = { x: { field: 'key' }, y: { field: 'doc_count' } }
  // "$result_id" refers to the result of the query made earlier in the same conversation, so the
  // query must come first.
  const draw = (form: string, group: string) =>
    call('studio_present', {
      form,
      title: 'Orders',
      from: { result: '$result_id', path: `aggs.${group}.buckets` },
      ...counts,
    })
  const question = call('storage_query', { storage: 'orders', aggs })
  const [byStatus, byDay] = chartsIn(await eventsOf(question, draw('bars', 'by_status'), draw('line', 'by_day')))

  const orders: Order[] = await cluster.asDemo('_system/storages/orders/documents/search', { limit: -1 })
  expect(new Map(byStatus!.table.rows as [string, number][])).toEqual(countBy(orders, ({ status }) => status))
  // The histogram may hold days without orders, while countBy has no entry for them.
  const days = (byDay!.table.rows as [number, number][]).filter(([, count]) => count > 0)
  expect(new Map(days)).toEqual(countBy(orders, midnightBefore))
  expect(byStatus!.counted[0]).toBe(
    `Counted in storage "orders": ${orders.length.toLocaleString('en-US')} records, grouped by status.`,
  )
})

it('an engine gets a sentence for what it would have shown, and the operator no chart', async () => {
  const question = call('storage_query', { storage: 'orders', limit: 77 })
  // The ids of both conversations begin alike, and here only two come about.
  const others = await eventsOf(question, question, question)
  const elsewhere = others.findLast((event) => event.type === 'tool-finished')
  // Takes the id of a result that belongs to the other conversation, for use in one of the forged
  // calls below.
  const [, theirs] = /"result_id": "(\w+)"/.exec(elsewhere!.output!)!
  const total = { result: '$result_id', path: 'total' }
  const aggs = { by_country: { terms: { field: 'country' } } }
  const groups = { result: '$result_id', path: 'aggs.by_country.buckets' }
  // Each entry tries to show a number the cluster did not count: digits written into a title or
  // subtitle, also in other scripts, a result from elsewhere, a path into JavaScript's own
  // properties, and the limit of 77 that the question itself had set.
  const forged = [
    { title: '1,204 orders' },
    { title: '１２０４ orders' },
    { title: 'Orders', subtitle: '١٢٠٤' },
    { title: 'Orders', from: { ...total, result: theirs } },
    { title: 'Orders', from: { ...total, path: 'total.constructor.length' } },
    { title: 'Orders', from: { ...total, path: 'query.limit' } },
  ]
  // The entry is spread last, so its own from replaces the plain total.
  const present = forged.map((more) => call('studio_present', { form: 'number', from: total, ...more }))
  const masked = { title: 'Customers', from: groups, form: 'bars', x: { field: 'key' }, y: { field: 'doc_count' } }
  const customers = [call('storage_query', { storage: 'customers', aggs }), call('studio_present', masked)]
  const events = await eventsOf(...customers, question, ...present)
  const steps = events.flatMap((event) => (event.type === 'tool-finished' ? [event.ok] : []))
  // The steps in order: the customers query succeeds, its chart is refused, the orders query
  // succeeds, and the six forged calls fail.
  expect([steps, chartsIn(events)]).toEqual([[true, false, true, ...forged.map(() => false)], []])
})
