import { listOf } from '../../format/row'
import { compileSearch, type SearchClause } from '../../search/compile'
import type { SearchConfig, SearchField } from '../../search/query'
import { isOwnColumn, type TableColumn, type TableProps } from '../types'

export interface Sort {
  sortKey: string
  sortType: 'asc' | 'desc'
}

export interface Asked extends Sort {
  /** The search text of the chips and the box together. */
  text: string
  tagNames: readonly string[]
  fresh: boolean
  limit: number
  offset: number
}

type Configured = Pick<TableProps, 'searchFields' | 'searchShould' | 'must' | 'includeRemoved'>

/** The body of the cluster's search. */
export function searchBody(asked: Asked, schema: SearchConfig, props: Configured) {
  const { must, mustNot, freeText } = compileSearch(asked.text, schema)
  const own = props.must ?? []
  return {
    request_cache: !asked.fresh,
    sort: { [asked.sortKey]: [asked.sortType] },
    bool: {
      must: [
        ...(freeText ? [freeTextClause(freeText, props)] : []),
        ...must,
        ...asked.tagNames.map((value) => ({ term: { 'tags.name': { value } } })),
        ...(Array.isArray(own) ? (listOf(own) as SearchClause[]) : [own as SearchClause]),
      ],
      ...(mustNot.length > 0 && { must_not: mustNot }),
    },
    include_removed: props.includeRemoved === true,
    limit: asked.limit,
    offset: asked.offset,
    include_hits: true,
  }
}

function freeTextClause(text: string, { searchFields = [], searchShould }: Configured): SearchClause {
  const query = `${text.toLowerCase()}*`
  const words = { query, default_operator: 'and', analyze_wildcard: true, fields: searchFields }
  const should = [
    { term: { '_meta.guid.keyword': { value: text, boost: 3 } } },
    { simple_query_string: words },
    ...(searchShould?.(text) ?? []),
  ]
  return { bool: { should, minimum_should_match: 1 } }
}

const TIME_NAME = /(?:^|[._])(?:created|updated|deleted|modified|date|timestamp|last_activity)(?:$|[._])/i

/** The fields that can be filtered on when the page names none: its columns. */
export function schemaOf(columns: readonly TableColumn[]): SearchConfig {
  const fields = columns
    .filter(({ name, searchable }) => name && !isOwnColumn(name) && searchable !== false)
    .map(({ name, as, type, convert = '' }): SearchField => {
      const isTime = /date|time/i.test(convert) || TIME_NAME.test(name)
      return { name, label: as || name, type: type ?? (isTime ? 'time' : undefined) }
    })
  return { fields }
}
