import type { ChartRecord } from '#libs/assistant/charts'
import { buildChart } from './chart'
import type { KeptResult } from './results'

/** A result of `storage_query` over orders, with what a test says of it. */
export const orders = (answer: object, query: object = {}): Omit<KeptResult, 'id'> => ({
  tool: 'storage_query',
  args: {},
  answer: { query: { storage: 'orders', ...query }, storage: 'orders', ...answer },
})

/** A result with groups by category: their counts, by name. */
export const grouped = (counts: Record<string, number> | number[], more: object = {}, inner: object = {}) =>
  orders(
    {
      total: 1000,
      aggs: { by: { buckets: Object.entries(counts).map(([key, doc_count]) => ({ key, doc_count })), ...more } },
    },
    { aggs: { by: { terms: { field: 'category.keyword' }, aggs: inner } } },
  )

/** What a call draws from the results r1, r2 and so on. */
export function draw(call: object, ...results: Omit<KeptResult, 'id'>[]): ChartRecord {
  const steps = buildChart({ title: 'Orders', ...call }, (id) => {
    const found = results[Number(id.slice(1)) - 1]
    return found ? { id, ...found } : null
  })
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
  }
}

// oxlint-disable-next-line typescript/no-explicit-any
export const plotOf = (call: object, ...results: Omit<KeptResult, 'id'>[]): any => draw(call, ...results).plot

export const BUCKETS = { result: 'r1', path: 'aggs.by.buckets' }
export const COUNTS = { from: BUCKETS, x: { field: 'key' }, y: { field: 'doc_count' } }
