import { expect, test } from 'vitest'
import { search } from '../search'

// The bodies that the pages send, each over a few records of which it finds some, in this order, and misses others.

export interface Case {
  records: Record<string, object>
  body: object
  finds: string[]
}

export function testBodies(cases: Record<string, Case>): void {
  test.each(Object.entries(cases))('%s', (_, { records, body, finds }) => {
    const stored = Object.entries(records).map(([guid, fields]) => {
      const { _meta, ...rest } = fields as { _meta?: object }
      return { ...rest, _meta: { guid, created: 1, updated: 1, removed: 0, ..._meta } }
    })
    // Sent as JSON, a body loses the fields that have no value.
    const answer = search(stored, JSON.parse(JSON.stringify(body))) as Found[] | { results: Found[] }
    const rows = Array.isArray(answer) ? answer : answer.results
    expect(rows.map((row) => row._meta.guid)).toEqual(finds)
    expect(finds.length).toBeLessThan(stored.length)
  })
}

type Found = { _meta: { guid: string } }

export const kw = (field: string, value: unknown, boost?: number) => ({
  term: { [`${field}.keyword`]: { value, boost } },
})
export const oneOf = (field: string, values: unknown[]) => ({ terms: { [`${field}.keyword`]: values } })
export const exists = (field: string) => ({ exists: { field } })
export const words = (query: string, fields: string[], more: object = { default_operator: 'and' }) => ({
  simple_query_string: { query, fields, ...more },
})

/** The search that a picker sends for the text in its field. */
export function picker(text: string, fields: string[], extra: object = {}, limit = 20) {
  const should = [
    kw(fields[0]!, text, 5),
    words(text, fields, { default_operator: 'and', boost: 2 }),
    words(`${text}*`, fields, { analyze_wildcard: true, default_operator: 'and', boost: 1 }),
  ]
  return { limit, bool: { minimum_should_match: 1, should, ...extra } }
}
