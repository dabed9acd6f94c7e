import { expect, test } from 'vitest'
import type { TableColumn } from '../types'
import { schemaOf, searchBody } from './search-body'

const asked = {
  text: '',
  tagNames: [],
  fresh: false,
  limit: 100,
  offset: 0,
  sortKey: '_meta.created',
  sortType: 'desc',
} as const
const schema = { fields: [{ name: 'status_code', alias: 'status', type: 'number' }] }

test('a plain search asks for everything, with its fields in the order that the cluster caches by', () => {
  expect(JSON.stringify(searchBody(asked, schema, {}))).toBe(
    '{"request_cache":true,"sort":{"_meta.created":["desc"]},"bool":{"must":[]},"include_removed":false,' +
      '"limit":100,"offset":0,"include_hits":true}',
  )
})

test('free words, filters, tags and the clauses of the page stand one after another', () => {
  const { bool } = searchBody({ ...asked, text: 'Slow status:!=200 status:>400', tagNames: ['orders'] }, schema, {
    searchFields: ['name^5'],
    searchShould: (text) => [{ term: { type: text } }],
    must: { term: { own: 1 } },
  })
  const words = { query: 'slow*', default_operator: 'and', analyze_wildcard: true, fields: ['name^5'] }
  expect(bool).toEqual({
    must: [
      {
        bool: {
          should: [
            { term: { '_meta.guid.keyword': { value: 'Slow', boost: 3 } } },
            { simple_query_string: words },
            { term: { type: 'Slow' } },
          ],
          minimum_should_match: 1,
        },
      },
      { range: { status_code: { gt: 400 } } },
      { term: { 'tags.name': { value: 'orders' } } },
      { term: { own: 1 } },
    ],
    must_not: [{ term: { status_code: '200' } }],
  })
})

test('columns are fields to filter on, those that tell a time by their kind or name as times', () => {
  const columns: TableColumn[] = [
    { name: 'checkbox', convert: 'select' },
    { name: 'title', as: 'Blueprint' },
    { name: 'seen', convert: 'date-human' },
    { name: '_meta.created' },
    { name: 'last_activity_at' },
    { name: 'run_on' },
    { name: 'last_activity', type: 'number' },
    { name: 'secret', searchable: false },
    { name: 'delete' },
  ]
  expect(schemaOf(columns).fields.map(({ name, label, type }) => [name, label, type])).toEqual([
    ['title', 'Blueprint', undefined],
    ['seen', 'seen', 'time'],
    ['_meta.created', '_meta.created', 'time'],
    ['last_activity_at', 'last_activity_at', 'time'],
    ['run_on', 'run_on', undefined],
    ['last_activity', 'last_activity', 'number'],
  ])
})
