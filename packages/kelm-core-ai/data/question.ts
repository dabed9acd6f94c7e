// What is asked of records, put into the cluster's own words: which of them count, and how they are grouped.

import { isCredential } from '#libs/secrets'
import { isTimeZone } from '#libs/time-zones'
import { isObject } from '#libs/values'
import { Refusal } from '../refusals'
import { createFields, type Known, type QuestionFields } from './fields'
import { boundsOf, secondsOf } from './times'

export interface Question {
  filter?: Record<string, unknown>
  range?: Record<string, unknown>
  exists?: string[]
  since?: string | number
  query?: string
  sort?: Record<string, unknown>
  limit?: number
  aggs?: Record<string, unknown>
  time_zone?: string
  include_removed?: boolean
}

const MADE = '_meta.created'
const LIMIT = 100
/** Names that the cluster's answer needs for itself. */
const TAKEN = ['hits', 'results', 'masked']
/** What may be worked out. Others could answer whole records, with all that nobody is told. */
const KINDS = 'terms date_histogram sum avg min max value_count cardinality'.split(' ')

/** The groups with exact fields and the asker's days, and the fields that were changed for that. */
function grouping(asked: Record<string, unknown>, fields: QuestionFields, time_zone?: string) {
  const corrected = new Map<string, { from: string; to: string }>()

  function part([kind, options]: [string, unknown]): [string, unknown] {
    if (kind === 'aggs' && isObject(options)) return [kind, groupsIn(options)]
    if (!KINDS.includes(kind)) throw new Refusal(`There is no "${kind}" in \`aggs\`, but ${KINDS.join(', ')}.`)
    const field = isObject(options) && options.field
    if (typeof field !== 'string') throw new Refusal(`"${kind}" in \`aggs\` needs a record with the \`field\`.`)
    if (kind === 'terms' && isCredential(field))
      throw new Refusal(`"${field}" holds credentials, which nobody is told.`)
    const to = fields.exact(field)
    if (to !== field) corrected.set(field, { from: field, to })
    return [kind, { ...(options as object), field: to, ...(kind === 'date_histogram' && time_zone && { time_zone }) }]
  }
  const groupsIn = (groups: Record<string, unknown>): Record<string, unknown> =>
    Object.fromEntries(
      Object.entries(groups).map(([name, group]) => {
        if (!isObject(group)) throw new Refusal(`\`aggs.${name}\` is a record such as {"terms": {"field": "status"}}.`)
        return [name, Object.fromEntries(Object.entries(group).map(part))]
      }),
    )

  const taken = Object.keys(asked).find((name) => TAKEN.includes(name))
  if (taken) throw new Refusal(`Call the group \`${taken}\` something else.`)
  return { groups: groupsIn(asked), corrected: [...corrected.values()] }
}

/** The question as it was understood, the cluster's body for it, and what was changed or looks wrong. */
export function understood(question: Question, known: Known) {
  const { filter = {}, exists = [], query, sort, aggs, time_zone, include_removed } = question
  if (time_zone !== undefined && !isTimeZone(time_zone)) throw new Refusal(`There is no time zone "${time_zone}".`)
  if (sort && typeof sort.field !== 'string') throw new Refusal('`sort` is {"field": "total", "order": "desc"}.')
  const zone = time_zone ?? 'UTC'
  const since = question.since === undefined ? undefined : secondsOf(question.since, zone)
  if (since === null) throw new Refusal('`since` has to be a time such as "2026-03-01".')
  const range = Object.fromEntries(
    Object.entries(question.range ?? {}).map(([field, bounds]) => [field, boundsOf(field, bounds, zone)]),
  )
  const limit = question.limit ?? (aggs ? 0 : LIMIT)

  const fields = createFields(known)
  const { groups, corrected } = aggs ? grouping(aggs, fields, time_zone) : { corrected: [] }
  const isOneOf = ([field, value]: [string, unknown]) => {
    const values = [value].flat()
    const type = values.every((one) => typeof one === 'string') ? 'text' : undefined
    return { terms: { [fields.exact(field, type)]: values } }
  }
  const conditions = [
    ...Object.entries(filter).map(isOneOf),
    ...Object.entries(range).map(([field, bounds]) => ({ range: { [fields.plain(field)]: bounds } })),
    ...exists.map((field) => ({ exists: { field: fields.plain(field) } })),
    ...(since === undefined ? [] : [{ range: { [MADE]: { gte: since } } }]),
    ...(query ? [wordsIn(query)] : []),
  ]
  const expired = { range: { '_meta.expiry': { lte: Math.floor(Date.now() / 1000) } } }
  const body = {
    bool: { filter: conditions, ...(!include_removed && { must_not: [expired] }) },
    ...(include_removed && { include_removed }),
    sort: sort ? { [fields.exact(String(sort.field))]: sort.order === 'asc' ? 'asc' : 'desc' } : { [MADE]: 'desc' },
    limit,
    include_hits: true,
    ...(groups && { aggs: groups }),
  }
  const asUnderstood = {
    ...question,
    ...(question.range && { range }),
    ...(since !== undefined && { since }),
    ...(groups && { aggs: groups }),
    limit,
  }
  return { query: asUnderstood, body, warnings: fields.warnings(), corrected }
}

/** Whole words alone: by their beginnings one could find out, letter by letter, what isn't told. */
export const wordsIn = (query: string) => ({
  simple_query_string: { query: query.replaceAll('*', ' '), default_operator: 'and' },
})
