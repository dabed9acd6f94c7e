import type { SearchClause } from '#components/search/compile'

/** The parts of the search language that a page offers. */
export interface QueryLanguage {
  /** The fields in which free words are searched. `field:value` names one of them. */
  fields: readonly string[]
  /** Allows `field:=value` and the like, for any field of a block. */
  hasOperators?: boolean
  /** Free words that end in "." are searched as a phrase. */
  hasPhrases?: boolean
}

export interface BlockQuery {
  /** The free words. */
  words: string
  bool: { must: readonly SearchClause[]; must_not: readonly SearchClause[] } & SearchClause
}

export const FIELDS: readonly string[] = [
  '_meta.guid.keyword',
  'blueprint_guid',
  'bp_field',
  'bp_fields.field',
  'default_value',
  'event',
  'fields',
  'function._meta.guid',
  'function.event',
  'in_pins.action_guid',
  'l10n.url',
  'label',
  'out_pins.action_guid',
  'outlet',
  'scopes',
  'storages',
  'styling.key',
  'system_setting_key',
  'template_guid',
  'type',
  'value',
  'redis_key',
]
export const MORE_FIELDS: readonly string[] = [...FIELDS, 'original_event', 'custom_pins.state']

type MakeClause = (field: string, value: string) => SearchClause

const exists: MakeClause = (field) => ({ exists: { field } })
// The search text is in small letters by now, stored values may not be.
const equals: MakeClause = (field, value) => ({ term: { [`${field}.keyword`]: { value, case_insensitive: true } } })
const holds: MakeClause = (field, value) => ({ wildcard: { [field]: `*${value}*` } })
const within =
  (bound: string): MakeClause =>
  (field, value) => ({ range: { [field]: { [bound]: Number.parseFloat(value) } } })

const OPERATORS: Readonly<Record<string, { clause: MakeClause; isNot?: true }>> = {
  '+': { clause: exists },
  '-': { clause: exists, isNot: true },
  '=': { clause: equals },
  '!=': { clause: equals, isNot: true },
  '~': { clause: holds },
  '!~': { clause: holds, isNot: true },
  '<': { clause: within('lt') },
  '<=': { clause: within('lte') },
  '>': { clause: within('gt') },
  '>=': { clause: within('gte') },
}
/** A field with an operator, and with a value if that takes one. The shortest possible field counts. */
const OPERATION = /^(\S+?):(?:([+-])|(!?[=~]|[<>]=?)(.+))$/

interface Condition {
  clause: SearchClause
  isNot?: boolean
}

function operationIn(token: string): Condition | undefined {
  const [, field = '', bare, sign, value = ''] = OPERATION.exec(token) ?? []
  const operator = OPERATORS[bare ?? sign ?? '']
  return operator && { ...operator, clause: operator.clause(field, value) }
}

function filterIn(token: string, fields: readonly string[]): Condition | undefined {
  const isNot = token.startsWith('-')
  const [field = '', ...values] = token.slice(isNot ? 1 : 0).split(':')
  if (!values.length || !fields.includes(field)) return undefined
  return { isNot, clause: { simple_query_string: { query: values.join(' '), fields: [field] } } }
}

/** Turns a line of text into a query for the cluster. */
export function blockQuery(text: string, { fields, hasOperators, hasPhrases }: QueryLanguage): BlockQuery {
  const free: string[] = []
  const conditions: Condition[] = []
  for (const token of text.trim().toLowerCase().split(' ').filter(Boolean)) {
    const condition = (hasOperators && operationIn(token)) || filterIn(token, fields)
    if (condition) conditions.push(condition)
    else free.push(token)
  }
  const words = free.join(' ')
  const seek = (query: string, more = {}) => ({
    simple_query_string: { query, fields, default_operator: 'and', ...more },
  })
  // Whole words are searched as well as words that begin so, since the cluster may know other forms of whole words.
  const begun = [seek(`${words}*`, { analyze_wildcard: true }), ...(words ? [seek(words, { boost: 2 })] : [])]
  return {
    words,
    bool: {
      must: conditions.filter(({ isNot }) => !isNot).map(({ clause }) => clause),
      must_not: conditions.filter(({ isNot }) => isNot).map(({ clause }) => clause),
      minimum_should_match: 1,
      // A phrase stands alone. The other searches would let its words pass in any order.
      should: hasPhrases && words.endsWith('.') ? [seek(`"${words}"`)] : begun,
    },
  }
}
