// The search behind every list, table and picker. A body is turned into functions once, and each record goes through
// them; what a body may hold is checked on the way, in `search/`.

import { aggregated, aggregationsOf } from './search/aggregations'
import { numberOf, optionsOf, textsOf } from './search/body'
import { NONE } from './search/clause'
import { bool, shortForm } from './search/clauses'
import { columnsOf, firstInOrder, sortKeysOf } from './search/order'
import { picked } from './search/pick'

const KEYS = [
  'bool',
  'term',
  'term_not',
  'term_should',
  'exists',
  'include_removed',
  'sort',
  'limit',
  'offset',
  'scroll',
  'fields',
  'include_hits',
  'count',
  'aggs',
  // Sent by pages, without effect on what matches.
  'match_all',
  'constant_score',
  'request_cache',
  'disable_cache',
]

/** Real clusters cap their lists too; a page that forgets `limit` shall show it here. */
const DEFAULT_LIMIT = 20

/**
 * The records that a body asks for, in its order: a list of rows; {hits, results} with `include_hits`; a number with
 * `count`; the aggregations by name with `aggs`. Records stand in order of creation.
 */
export function search(records: readonly object[], input: unknown): unknown {
  const body = optionsOf(input ?? {}, 'the body', KEYS)
  const keys = sortKeysOf(body.sort)
  const aggregations = body.aggs === undefined ? null : aggregationsOf(body.aggs)
  const fields = body.fields === undefined ? null : textsOf(body.fields, 'fields')
  const offset = numberOf(body.offset, 'offset', 0)
  const limit = body.scroll ? -1 : numberOf(body.limit, 'limit', DEFAULT_LIMIT)

  const { found, scores } = matching(records, body)
  if (body.count) return found.length

  const rows = () => {
    const columns = keys.length > 0 ? columnsOf(keys, found) : [{ down: true, values: scores }]
    const page = firstInOrder(found, columns, limit < 0 ? Infinity : offset + limit).slice(offset)
    return fields ? page.map((record) => picked(record, fields)) : page
  }
  if (aggregations) {
    const answers = aggregated(aggregations, found)
    return body.include_hits ? { ...answers, hits: found.length, results: rows() } : answers
  }
  return body.include_hits ? { hits: found.length, results: rows() } : rows()
}

function matching(records: readonly object[], body: Record<string, unknown>) {
  const tests = shortForm(body)
  const clause = bool(body.bool)
  const found: object[] = []
  const scores: number[] = []
  for (const record of records) {
    if (!body.include_removed && isRemoved(record)) continue
    if (!tests.every((test) => test(record))) continue
    const score = clause(record)
    if (score === NONE) continue
    found.push(record)
    scores.push(score)
  }
  return { found, scores }
}

function isRemoved(record: { _meta?: { removed?: number } }): boolean {
  return (record._meta?.removed ?? 0) > 0
}
