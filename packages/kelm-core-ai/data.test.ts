/*
 * Runs the agent's query tools against a local development cluster and checks their answers mostly
 * against figures worked out independently. The cluster and one agent are shared by the tests
 * here; `read` and `stored` fetch raw records past the agent, so a test can count by hand and
 * compare. Where a refusal or a broken reply is needed, a test plays `fail` on the cluster first
 * and then calls a tool, and `calm` is played before each test. The later tests cover answer
 * shapes, revision history, field warnings, masking of secrets and the wording of errors.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, test, vi } from 'vitest'
import { createCluster } from '../dev-cluster/server'
import { ask, play, tokenFor } from '../dev-cluster/test-client'
import { openAgent, type Agent } from './test-agent'

vi.setConfig({ testTimeout: 30_000 })
/**
 * Port 0 lets the system pick a free port, so nothing may use `cluster.url` before `start()` has
 * finished.
 */
const cluster = createCluster({ address: '127.0.23.4', port: 0, quiet: true })
const ZONE = 'Europe/Amsterdam'

// oxlint-disable-next-line typescript/no-explicit-any
type Row = Record<string, any>

/**
 * Both are filled in `beforeAll`. The tables given to `test.each` are built earlier, while the
 * file loads, so they can't use `agent` or `token`.
 */
let agent: Agent
let token: string

beforeAll(async () => {
  await cluster.start()
  token = await tokenFor(cluster.url)
  agent = openAgent(cluster.url, token)
})
// The cluster is shared, so a failure played in one test could otherwise still answer requests of
// the next.
beforeEach(() => play(cluster.url, 'calm'))
afterAll(() => cluster.stop())

const documentsPath = (storage: string) => `_system/storages/${storage}/documents/search`
/**
 * Returns the body without looking at the status, so a refused request shows up only later, as
 * wrong data.
 */
const read = async (path: string, body: object): Promise<Row[]> =>
  (await ask(cluster.url, 'POST', path, { token, body })).body
/** What the storage holds, as whoever counts by hand would see it. */
const stored = async (storage: string) =>
  (await read(documentsPath(storage), { limit: -1 })).filter(({ _meta }) => !_meta.expiry)

/**
 * Swedish format gives ISO-like text: 1_577_836_800_000 ms becomes "2020-01-01 01:00" in this
 * zone. The first ten characters are the day and those from index 11 the time, which is what the
 * two slices below rely on.
 */
const clock = new Intl.DateTimeFormat('sv-SE', { timeZone: ZONE, dateStyle: 'short', timeStyle: 'short' })
/**
 * Takes milliseconds. Bucket keys come in that unit, but `_meta.created` is in seconds, hence the
 * `* 1000` at the callers.
 */
const dayOf = (ms: number) => clock.format(ms).slice(0, 10)
const timeOf = (ms: number) => clock.format(ms).slice(11)

/**
 * Keys that no row has are absent rather than zero, so buckets with no documents must be dropped
 * before comparing with this.
 */
function countsBy(rows: readonly Row[], keyOf: (row: Row) => string): Record<string, number> {
  const counts: Record<string, number> = {}
  for (const row of rows) counts[keyOf(row)] = (counts[keyOf(row)] ?? 0) + 1
  return counts
}

describe('figures', () => {
  it('are those of a count by hand, day by day, also where clocks change', async () => {
    const orders = (await stored('orders')).filter(({ status }) => status === 'returned')
    const { total, aggs } = await agent.call('storage_query', {
      storage: 'orders',
      filter: { status: 'returned' },
      time_zone: ZONE,
      aggs: { days: { date_histogram: { field: '_meta.created', calendar_interval: 'day' } } },
    })
    const buckets: Row[] = aggs.days.buckets
    expect(total).toBe(orders.length)
    // Each bucket has to start at local midnight. Comparing sets also fails when there are no
    // buckets at all.
    expect(new Set(buckets.map(({ key }) => timeOf(key)))).toEqual(new Set(['00:00']))
    // Eighteen months have days of 23 and of 25 hours.
    expect(new Set(buckets.slice(1).map(({ key }, i) => (key - buckets[i]!.key) / 3_600_000))).toEqual(
      new Set([24, 23, 25]),
    )
    // The histogram also returns days without orders; these are filtered out because the count by
    // hand has no entry for them.
    expect(
      Object.fromEntries(buckets.filter((one) => one.doc_count).map((one) => [dayOf(one.key), one.doc_count])),
    ).toEqual(countsBy(orders, ({ _meta }) => dayOf(_meta.created * 1000)))
  })

  it('are right for sums in groups, and between days that count whole', async () => {
    const orders = await stored('orders')
    // A Set keeps the order of first appearance, so the two picks below form a proper range only
    // if the storage returns orders oldest first and covers at least 40 days.
    const days = [...new Set(orders.map(({ _meta }) => dayOf(_meta.created * 1000)))]
    const [gte, lte] = [days.at(-40)!, days.at(-10)!]
    // Days in ISO form compare correctly as text. Both ends are inclusive and whole: an order from
    // 23:50 on the `lte` day still belongs.
    const meant = orders.filter(({ _meta, paid }) => {
      const day = dayOf(_meta.created * 1000)
      return day >= gte && day <= lte && paid
    })
    const { total, aggs, auto_corrected } = await agent.call('storage_query', {
      storage: 'orders',
      filter: { paid: true },
      range: { '_meta.created': { gte, lte } },
      time_zone: ZONE,
      aggs: { by: { terms: { field: 'customer' }, aggs: { spent: { sum: { field: 'total' } } } } },
    })
    expect(total).toBe(meant.length)
    // Compares all customers at once, so a terms grouping without a size must not cut any of them
    // off.
    expect(Object.fromEntries(aggs.by.buckets.map((one: Row) => [one.key, one.doc_count]))).toEqual(
      countsBy(meant, ({ customer }) => customer),
    )
    for (const { key, spent } of aggs.by.buckets) {
      const own = meant.filter(({ customer }) => customer === key)
      // Sums of fractions can differ in the last digits depending on the order of adding, so four
      // decimals are enough.
      expect(spent.value).toBeCloseTo(
        own.reduce((sum, one) => sum + one.total, 0),
        4,
      )
    }
    // The query grouped by plain `customer`; the answer must own up to having used another field
    // instead.
    expect(auto_corrected).toEqual([{ from: 'customer', to: 'customer.keyword' }])
  })

  it('agree with what each storage says that it holds', async () => {
    const storages = await read('_system/storages/search', { limit: -1 })
    // The name stands in both arrays only so that a failed comparison tells which storage is off.
    for (const { name } of storages) {
      const { live } = await agent.call('storage_info', { name })
      expect([name, (await agent.call('storage_query', { storage: name, limit: 0 })).total]).toEqual([
        name,
        live.doc_count,
      ])
    }
    // Strictly greater, so the test data must keep some invoices that the count by hand leaves
    // out.
    const { total } = await agent.call('storage_query', { storage: 'invoices', include_removed: true, limit: 0 })
    expect(total).toBeGreaterThan((await stored('invoices')).length)
  })

  it('are worked out from the newest records where the cluster groups none', async () => {
    // Read the real records before playing the failure: from then on the same path answers with
    // the canned reply, which has hits and results but no aggregations.
    const results = await read('apihistory/search', { sort: { '_meta.created': 'desc' }, limit: 400 })
    await play(cluster.url, 'fail', { path: 'apihistory', raw: JSON.stringify({ hits: 9000, results }) })
    const { aggs, counted_here } = await agent.call('system_query', {
      resource: 'apihistory',
      aggs: {
        by: {
          terms: { field: 'method', size: 2, order: { slowest: 'asc' } },
          aggs: { slowest: { max: { field: 'duration' } } },
        },
        hours: { date_histogram: { field: '_meta.created', calendar_interval: 'hour' } },
      },
    })
    const slowest = Object.keys(countsBy(results, ({ method }) => method)).map((method) => {
      const own = results.filter((one) => one.method === method)
      return { key: method, doc_count: own.length, slowest: { value: Math.max(...own.map((one) => one.duration)) } }
    })
    // Ordered by the slowest call, ascending, and cut to two: with maxima of 900, 300 and 1200 the
    // groups for 300 and 900 remain.
    expect(aggs.by.buckets).toEqual(slowest.toSorted((a, b) => a.slowest.value - b.slowest.value).slice(0, 2))
    // The oldest hour was read in part, so it is left out.
    const hours = countsBy(results, ({ _meta }) => String(_meta.created - (_meta.created % 3600)))
    // Keys are hour starts in seconds: 1_577_840_000 falls into 1_577_836_800. They all have ten
    // digits, so sorting as text is sorting by time, and `slice(1)` drops the oldest hour.
    const whole = Object.entries(hours).toSorted().slice(1)
    expect(aggs.hours.buckets.map((one: Row) => [String(one.key / 1000), one.doc_count])).toEqual(whole)
    // The records were sorted newest first, so the last one marks how far back the figures reach.
    const from = results.at(-1)!._meta.created
    expect(counted_here).toEqual({ records: 400, from, capped: true, of: 9000, partial_dropped: true })
  })
})

const [A_NUMBER, A_RECORD] = [expect.any(Number), expect.any(Object)]
const GROUPS = { by: { terms: { field: 'paid' } } }
/**
 * Shared by the two tools that aggregate. `results` holds exactly one record because both cases
 * ask for a limit of 1.
 */
const COUNTED = {
  total: A_NUMBER,
  results: [A_RECORD],
  aggs: { by: { buckets: expect.any(Array), sum_other_doc_count: A_NUMBER } },
  filters_applied: ['removed', 'expired'],
  time_zone: ZONE,
  as_of: expect.stringMatching(/^\d{4}-\d\d-\d\dT.*Z$/),
  executed_query: A_RECORD,
}

// In the second case the day given as `since` comes back in seconds: 1_577_836_800 is the start of
// 2020-01-01 in UTC.
test.each<[tool: string, args: object, answer: object]>([
  [
    'storage_query',
    { storage: 'orders', limit: 1, aggs: GROUPS },
    { storage: 'orders', query: { storage: 'orders', limit: 1, aggs: GROUPS }, ...COUNTED },
  ],
  [
    'system_query',
    { resource: 'queue', limit: 1, since: '2020-01-01', aggs: GROUPS },
    { resource: 'queue', query: { resource: 'queue', limit: 1, since: 1_577_836_800, aggs: GROUPS }, ...COUNTED },
  ],
  [
    'cluster_query',
    { resource: 'users', filter: { username: 'ines' } },
    {
      resource: 'users',
      total: 1,
      results: [expect.objectContaining({ firstname: 'Ines', '_meta.created': A_NUMBER })],
    },
  ],
  [
    'storage_info',
    { name: 'suppliers' },
    {
      name: 'suppliers',
      live: { doc_count: 96 },
      fields: expect.arrayContaining([
        { name: 'brand', type: 'text' },
        { name: '_meta.created', type: 'date' },
      ]),
    },
  ],
])('%s %j answers just what charts read', async (tool, args, answer) => {
  // `toEqual` rejects additional keys that have a value, so a field newly added to an answer has
  // to be added to the table too.
  expect(await agent.call(tool, args)).toEqual({ ok: true, ...answer })
})

it('tells a history that leads from the first state of a record to the present one', async () => {
  const actions = new Set<string>()
  for (const storage of ['invoices', 'products']) {
    const { results } = await agent.call('storage_query', { storage, limit: 20 })
    // `_meta` is split off because the replayed changes are compared with the record's own fields
    // alone.
    for (const { _meta, ...now } of results) {
      const { revisions, total } = await agent.call('storage_revisions', { storage, guid: _meta.guid })
      expect(revisions).toHaveLength(total)
      const record: Row = {}
      let at = 0
      // Revisions arrive newest first, so they are reversed to replay the record from its
      // creation.
      for (const revision of revisions.toReversed()) {
        expect(revision).toMatchObject({ at: revision.executed, user: expect.stringMatching(/^[A-Z]/) })
        expect(revision.at).toBeGreaterThanOrEqual(at)
        at = revision.at
        actions.add(revision.action)
        for (const change of revision.changes) {
          // Each change must start where the previous one ended: for a step from 5 to 7 the
          // replayed record must hold 5. On the first change of a field it holds nothing yet, so
          // `old` must be undefined.
          expect(record[change.field]).toEqual(change.old)
          record[change.field] = change.new
        }
      }
      // Going through JSON drops fields whose last change left them undefined.
      expect(JSON.parse(JSON.stringify(record))).toEqual(now)
    }
  }
  // Collected over both storages, so the records read there must between them have gone through
  // all four actions.
  expect([...actions].toSorted()).toEqual(['created', 'removed', 'restored', 'updated'])
})

it('warns of fields that no document has, and names the one that was meant', async () => {
  const asked = { storage: 'orders', filter: { state: 'new' }, range: { created: { gte: '2026-01-01' } }, limit: 0 }
  expect((await agent.call('storage_query', asked)).warnings).toEqual([
    { field: 'state', problem: 'unknown field', suggestion: expect.stringMatching(/^status$/) },
    { field: 'created', problem: 'unknown field', suggestion: '_meta.created' },
  ])
  // With `strict: false` the key must be missing altogether, not be an empty list.
  expect(await agent.call('storage_query', { ...asked, strict: false })).not.toHaveProperty('warnings')
})

it('counts what is protected from reading, and shows none of it', async () => {
  const ines = openAgent(cluster.url, await tokenFor(cluster.url, 'ines'))
  const aggs = { by: { terms: { field: 'country' } } }
  const answer = await ines.call('storage_query', { storage: 'customers', aggs, limit: 5 })
  expect(answer).toMatchObject({ total: 4310, results: [], masked: { unlock: expect.stringContaining('Admin') } })
  expect(answer.aggs.by.buckets.length).toBeGreaterThan(1)
  // The guid is read with the first agent's token, since the restricted user gets no records to
  // take one from.
  const [{ _meta }] = (await stored('customers')) as [Row]
  expect(await ines.call('storage_revisions', { storage: 'customers', guid: _meta.guid })).toMatchObject({
    ok: false,
    error: expect.stringContaining('may not read the documents'),
  })
})

test('no token and no password leaves', async () => {
  // The secrets sit in four different forms: a URL parameter, JSON inside a string, a list of key
  // and value pairs, and free text.
  await play(cluster.url, 'fail', {
    path: 'apihistory',
    raw: JSON.stringify({
      hits: 1,
      results: [
        {
          uri: `/x?access_token=${token}&a=1`,
          request_body: `{"user":"ann","password":"hunter2"}`,
          headers: '[{"key":"x-authtoken","value":"hunter2"},{"key":"accept","value":"json"}]',
          message: `signed in with ${token}`,
          _meta: { created: 1 },
        },
      ],
    }),
  })
  const { results } = await agent.call('system_query', { resource: 'apihistory' })
  expect(JSON.stringify(results)).not.toMatch(/hunter2|[0-9a-f]{48}/)
  // Masking must leave the rest readable: the user name and the harmless header survive.
  expect(JSON.stringify(results)).toMatch(/ann.*json/)

  // The resources come from the tool's own schema, so one added there is checked here without
  // touching the test.
  const resources = (agent.tools.find(({ name }) => name === 'cluster_query')!.inputSchema.properties.resource!.enum ??
    []) as string[]
  for (const resource of resources) {
    const answer = await agent.call('cluster_query', { resource, limit: 500 })
    expect(answer).toMatchObject({ ok: true, resource, total: expect.any(Number) })
    expect(JSON.stringify(answer)).not.toContain('not-a-real-session')
  }
  // Grouping by a field returns its values as bucket keys, so a token field must be refused even
  // though no record is shown.
  const asked = { resource: 'queue', aggs: { by: { terms: { field: 'auth.access_token' } } } }
  expect(await agent.call('system_query', asked)).toMatchObject({ ok: false })
})

describe('a plain sentence', () => {
  const guid = `${'a'.repeat(64)}a00`
  test.each<[string, object]>([
    ['storage_info', { name: 'orders' }],
    ['storage_query', { storage: 'orders' }],
    ['storage_revisions', { storage: 'products', guid }],
    ['system_query', { resource: 'queue' }],
    ['cluster_query', { resource: 'users' }],
    ['flow_health', { blueprintGuid: guid }],
    ['blueprints_activity', {}],
    ['engine_errors', {}],
  ])('comes from %s when the cluster refuses', async (tool, args) => {
    for (const code of ['INSUFFICIENT_PERMISSIONS', 'TOKEN_EXPIRED', 'ROUTE_NOT_FOUND']) {
      await play(cluster.url, 'fail', { code, times: 9 })
      const { ok, error } = await agent.call(tool, args)
      // A sentence starts with a capital, ends with a full stop and has no underscore or brace, so
      // neither a code such as TOKEN_EXPIRED nor raw JSON gets through.
      expect([ok, error]).toEqual([false, expect.stringMatching(/^[A-Z][^_{}]+\.$/)])
      // `beforeEach` doesn't run between rounds of this loop, so the refusal is cleared here
      // before the next code is played.
      await play(cluster.url, 'calm')
    }
  })

  // The same guid gives two different errors: `orders` keeps no history at all, while `products`
  // does but has no such record.
  test.each<[string, object, RegExp]>([
    ['storage_query', { storage: 'oders' }, /no storage called "oders"/],
    ['storage_query', { storage: 'orders', aggs: { a: { median: { field: 'total' } } } }, /median/],
    ['storage_query', { storage: 'orders', since: 'lately' }, /since/],
    ['storage_query', { storage: 'orders', time_zone: 'Mars/Olympus' }, /Mars/],
    ['storage_revisions', { storage: 'orders', guid }, /keeps no history/],
    ['storage_revisions', { storage: 'products', guid }, /nothing with this guid/],
  ])('says what is wrong with %s %j', async (tool, args, sentence) => {
    expect(await agent.call(tool, args)).toMatchObject({ ok: false, error: expect.stringMatching(sentence) })
  })

  // The third column is the path whose reply is replaced. Three hits with null results must become
  // an error, not pass for an empty answer.
  test.each<[string, object, string]>([
    ['system_query', { resource: 'apihistory' }, 'apihistory'],
    ['cluster_query', { resource: 'users' }, 'users'],
    ['engine_errors', {}, '_system/systemlogs'],
  ])('comes from %s when the cluster answers without records', async (tool, args, path) => {
    await play(cluster.url, 'fail', { path, raw: '{"hits":3,"results":null}' })
    expect(await agent.call(tool, args)).toMatchObject({
      ok: false,
      error: expect.stringMatching(/^The cluster .*\.$/),
    })
  })
})

test('a record that is none is left out', async () => {
  // Unlike a reply without a list, single bad entries don't fail the call: null and the string are
  // dropped, the object stays.
  await play(cluster.url, 'fail', { path: 'users', raw: '{"hits":3,"results":[null,{"username":"ines"},"x"]}' })
  expect((await agent.call('cluster_query', { resource: 'users' })).results).toEqual([{ username: 'ines' }])
})
