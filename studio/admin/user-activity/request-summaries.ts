import { listOf, numberOf, valueAt } from '#components/format/row'
import type { SearchClause } from '#components/search/compile'
import { relativeTime } from '#components/table/cells/values'
import { Format } from '#core/text/format'
import { textOf } from '#libs/values'

export interface Line {
  text: string
  title?: string
}

interface Summary {
  heading: string
  /** Makes the search. `isBy` is the condition for all requests of the user. */
  search(isBy: object): object
  lines(answer: unknown): Line[]
}

const LONGEST_PATH = 31

export const term = (field: string, value: unknown): SearchClause => ({ term: { [field]: { value } } })

/** A path without its first part, which all of them share. */
export function shortPath(path: unknown): string {
  const text = textOf(path).split('/').slice(2).join('/')
  return text.length > LONGEST_PATH ? `${text.slice(0, LONGEST_PATH)}...` : text
}

function signIn(entry: unknown): Line {
  const time = numberOf(valueAt(entry, '_meta.created') ?? valueAt(entry, 'created'))
  const text = `${textOf(valueAt(entry, 'ip')) || ' '} (${relativeTime(time)})`
  return { text, title: time ? Format.dateTime(time) : undefined }
}

const most = (field: string) => ({ group_by: { terms: { field, size: 5 } } })
const keysIn = (answer: unknown) => listOf(valueAt(answer, 'group_by.buckets')).map((bucket) => valueAt(bucket, 'key'))

/** The summaries of one user in the log of requests. */
export const SUMMARIES: readonly Summary[] = [
  {
    heading: 'Recent logins',
    search: (isBy) => ({
      limit: 5,
      sort: { '_meta.created': 'desc' },
      bool: { must: [isBy, term('method.keyword', 'post'), term('uri.keyword', '/login')] },
    }),
    lines: (answer) => listOf(answer).map(signIn),
  },
  {
    heading: 'Most visited pages',
    search: (isBy) => ({ aggs: most('uri.keyword'), bool: { must: [isBy], must_not: [term('is_system', true)] } }),
    lines: (answer) => keysIn(answer).map((key) => ({ text: shortPath(key), title: textOf(key) })),
  },
  {
    heading: 'Most used browsers',
    search: (isBy) => ({ aggs: most('browser.keyword'), bool: { must: [isBy] } }),
    lines: (answer) => keysIn(answer).map((key) => ({ text: textOf(key) })),
  },
]
