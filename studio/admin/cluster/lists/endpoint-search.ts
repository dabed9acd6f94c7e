import type { Row } from '#components/format/row'
import type { SearchClause } from '#components/search/compile'
import { textOf } from '#libs/values'

const TYPE = 'on_startup_register_uri_'
const METHODS = ['file', 'get', 'post', 'put', 'patch', 'delete']

/** The blocks that register an address. */
export const ENDPOINTS: SearchClause = { terms: { 'type.keyword': METHODS.map((method) => TYPE + method) } }

export const withMethod = (block: Row): Row => ({ ...block, method: textOf(block.type).split('_').at(-1) })

/** Conditions for the methods that begin with a text: "p" also finds POST, PUT and PATCH. */
export const methodsLike = (text: string): SearchClause[] =>
  METHODS.filter((method) => method.startsWith(text.toLowerCase())).map((method) => ({
    term: { 'type.keyword': { value: TYPE + method } },
  }))
