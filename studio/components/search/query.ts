// The language of the search boxes: `status:>=400 method=GET slow` is two filters and a free word.

export type SearchOperator = '!=' | '!~' | '>=' | '<=' | '=' | '~' | '>' | '<' | '+' | '-'

/** A field that the operator can filter on. */
export interface SearchField {
  /** The path in the record, as `_meta.created`. */
  name: string
  /** A second, shorter name to type. */
  alias?: string
  label?: string
  /** "time" takes spans and days, "number" and "keyword" match the field itself, all others its exact text. */
  type?: string
  /** Offered as completions; any other operator works too. */
  operators?: readonly SearchOperator[]
  values?: readonly (string | number)[]
  caseInsensitive?: boolean
  /** Completions that have to be fetched first. */
  suggestValues?(typed: string): Promise<readonly ValueSuggestion[]>
}

export interface ValueSuggestion {
  value: string | number
  label?: string
  hint?: string
}

export interface SearchConfig {
  fields: readonly SearchField[]
}
export type SearchSchema = SearchConfig | null | undefined

export interface SearchToken {
  /** The text as typed, with quotes. */
  text: string
  start: number
  end: number
  kind: 'field' | 'free'
  /** A name or an alias, as typed. */
  field?: string
  sep?: ':' | ''
  op?: SearchOperator | ''
  value: string
}

interface OperatorRow {
  op: SearchOperator
  hint: string
  chip: string
}

/** The operators, longer ones first: ">=" must not be read as ">" before "=". */
export const OPERATORS: readonly OperatorRow[] = [
  { op: '!=', hint: 'not equals', chip: '≠' },
  { op: '!~', hint: 'does not contain', chip: 'excludes' },
  { op: '>=', hint: 'at least', chip: '≥' },
  { op: '<=', hint: 'at most', chip: '≤' },
  { op: '=', hint: 'equals', chip: '=' },
  { op: '~', hint: 'contains', chip: 'contains' },
  { op: '>', hint: 'greater than', chip: '>' },
  { op: '<', hint: 'less than', chip: '<' },
  { op: '+', hint: 'has any value', chip: 'exists' },
  { op: '-', hint: 'is missing', chip: 'missing' },
]

export const operatorRow = (op: SearchOperator): OperatorRow => OPERATORS.find((row) => row.op === op)!

export const findField = (schema: SearchSchema, typed = ''): SearchField | undefined =>
  typed ? schema?.fields?.find(({ name, alias }) => name === typed || alias === typed) : undefined
