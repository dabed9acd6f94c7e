import type { SearchClause } from '#components/search/compile'

interface FilterRule {
  readonly query: string
  readonly fields: readonly string[]
  readonly default_operator: 'and' | 'or'
  readonly boost?: number
  /** The filter lists what doesn't match its query. */
  readonly isInverse?: boolean
}

const DOCUMENTS = 'text/* OR application/pdf OR application/*document*'
const PUBLIC = { query: 'public*', fields: ['directory'], default_operator: 'and', boost: 1 } as const
const ofType = (query: string, default_operator: 'and' | 'or') => ({ query, fields: ['type'], default_operator })

export const VISIBILITY_FILTERS = ['Public', 'Not public'] as const
export const TYPE_FILTERS = ['Images', 'Documents', 'Videos', 'Other'] as const
export type Filter = (typeof VISIBILITY_FILTERS)[number] | (typeof TYPE_FILTERS)[number]

const RULES: Readonly<Record<Filter, FilterRule>> = {
  Public: PUBLIC,
  'Not public': { ...PUBLIC, isInverse: true },
  Images: ofType('image/*', 'and'),
  Documents: ofType(DOCUMENTS, 'or'),
  Videos: ofType('video/*', 'and'),
  Other: { ...ofType(`image/* OR video/* OR ${DOCUMENTS}`, 'or'), isInverse: true },
}

const isVisibility = (filter: Filter) => (VISIBILITY_FILTERS as readonly Filter[]).includes(filter)

/** Switches a filter on or off. "Public" and "Not public" take each other's place. */
export function toggleFilter(active: readonly Filter[], filter: Filter): readonly Filter[] {
  if (active.includes(filter)) return active.filter((other) => other !== filter)
  return [...active.filter((other) => !isVisibility(filter) || !isVisibility(other)), filter]
}

export interface AssetQuery {
  readonly directory: string
  readonly text: string
  readonly filters: readonly Filter[]
  readonly limit?: number
  readonly offset?: number
}

/** The number of assets that are loaded at once. More come when they are asked for. */
export const MOST_SHOWN = 100

/** The search for assets. Without text and filters, which search everywhere, it finds the directory's files. */
export function assetSearch({ directory, text, filters, limit = MOST_SHOWN, offset = 0 }: AssetQuery): object {
  const clauses = filters.map((filter) => {
    const { isInverse = false, ...query } = RULES[filter]
    return { isInverse, clause: { simple_query_string: { ...query, analyze_wildcard: true } } as SearchClause }
  })
  const here = { term: { 'directory.keyword': { value: directory } } }
  const fields = ['directory', 'name', 'type']
  const words = { fields, default_operator: 'and' }
  return {
    include_hits: true,
    limit,
    ...(offset > 0 && { offset }),
    sort: { '_meta.updated': 'desc' },
    bool: {
      must: text || filters.length > 0 ? clauses.filter((one) => !one.isInverse).map((one) => one.clause) : [here],
      must_not: clauses.filter((one) => one.isInverse).map((one) => one.clause),
      ...(text && {
        minimum_should_match: 1,
        should: [
          { simple_query_string: { query: text, ...words, boost: 2 } },
          { simple_query_string: { query: `${text}*`, ...words, analyze_wildcard: true, boost: 1 } },
        ],
      }),
    },
  }
}
