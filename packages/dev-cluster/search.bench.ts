import { search } from './search'
import { createRandom } from './store/random'

interface Figure {
  name: string
  /** Median of nine runs. */
  milliseconds: number
  limit: number
}

const RUNS = 9

/** How long the two searches take that a large cluster has the studio wait for. */
export function benchSearch(): Figure[] {
  const random = createRandom('bench')
  const methods = ['get', 'post', 'put', 'delete']
  const words = ['orders', 'stock', 'invoice', 'label', 'customer', 'portal', 'report', 'price']
  const requests = Array.from({ length: 100_000 }, (_, index) => ({
    _meta: { guid: random.guid(), created: 1_700_000_000 + index, removed: 0 },
    uri: `/${random.pick(words)}/${random.pick(words)}/${random.int(1, 9999)}`,
    method: random.pick(methods),
    status_code: random.pick([200, 200, 200, 302, 404, 500]),
    duration: random.int(1, 4000),
  }))

  const blueprints = Array.from({ length: 50 }, () => random.guid())
  const blocks = Array.from({ length: 100_000 }, (_, index) => ({
    _meta: { guid: random.guid(), created: 1_700_000_000, removed: 0 },
    blueprint_guid: blueprints[index % blueprints.length],
    type: 'value_default',
    position: [50_000 + index, 50_000],
    in_pins: [],
    out_pins: [{ action_guid: random.guid(), type: 'value', out_id: 'value', in_id: 'value' }],
  }))

  const text = { query: 'stock ord*', fields: ['uri^5', 'method'], default_operator: 'and', analyze_wildcard: true }
  const since = { range: { '_meta.created': { gte: 1_700_020_000_000 } } }
  const failed = { range: { status_code: { gte: 400 } } }
  const sort = { duration: ['desc'] }
  const page = { limit: 100, include_hits: true }
  return [
    measure('100,000 records, filtered and sorted', 150, () =>
      search(requests, { ...page, sort, bool: { must: [since, failed] } }),
    ),
    measure('100,000 records, searched for words and sorted', 150, () =>
      search(requests, { ...page, sort: { uri: 'asc' }, bool: { must: [{ simple_query_string: text }, since] } }),
    ),
    measure('100,000 records, all sorted', 150, () => search(requests, { ...page, sort })),
    measure('2,000 blocks of one of 50 blueprints', 100, () =>
      search(blocks, { include_removed: true, term: { blueprint_guid: blueprints[7] }, limit: 5000 }),
    ),
  ]
}

function measure(name: string, limit: number, run: () => unknown): Figure {
  const times = Array.from({ length: RUNS }, () => {
    const start = performance.now()
    run()
    return performance.now() - start
  }).toSorted((a, b) => a - b)
  return { name, milliseconds: Math.round((times[RUNS >> 1] as number) * 10) / 10, limit }
}
