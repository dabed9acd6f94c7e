import { findField, operatorRow } from './query'
import type { SearchConfig, SearchField, SearchOperator, SearchSchema, SearchToken } from './query'
import { filterHead, quoteSearchValue } from './quote'
import { tokenizeSearch } from './tokenize'

export interface SearchSuggestion {
  /** Replaces the range of the result. */
  insert: string
  label: string
  hint: string
  /** The filter is complete once this is applied. */
  final?: true
}

export interface SearchSuggestions {
  tokenStart: number
  tokenEnd: number
  items: SearchSuggestion[]
  /** Set when the values have to come from the field's `suggestValues`. */
  valueContext?: { field: string; op: SearchOperator; value: string; fdef: SearchField }
}

const MOST = 8
const DEFAULT_OPERATORS: readonly SearchOperator[] = ['=', '!=', '~', '!~', '+', '-']
const SPANS = [
  { value: '1h', hint: 'last hour' },
  { value: '24h', hint: 'last 24 hours' },
  { value: '7d', hint: 'last 7 days' },
  { value: '30d', hint: 'last 30 days' },
]
const DAYS = [
  { value: 'today', hint: 'today' },
  { value: 'yesterday', hint: 'yesterday' },
]

const startsWith = (text: string, start: string) => text.toLowerCase().startsWith(start.toLowerCase())

/** The completions for the token at the caret. */
export function suggestSearch(text: string, caret: number, schema?: SearchSchema): SearchSuggestions {
  const nothing = { tokenStart: caret, tokenEnd: caret, items: [] }
  if (!schema?.fields) return nothing
  const token = tokenizeSearch(text, schema).find(({ start, end }) => start <= caret && caret <= end)
  if (!token) return { ...nothing, items: fieldItems(schema.fields, '') }
  return { tokenStart: token.start, tokenEnd: token.end, ...itemsFor(token, schema) }
}

type Completions = Pick<SearchSuggestions, 'items' | 'valueContext'>

function itemsFor(token: SearchToken, schema: SearchConfig): Completions {
  if (token.kind === 'free') return { items: fieldItems(schema.fields, token.value) }
  const { field: typed = '', value } = token
  const field = findField(schema, typed)
  if (!field || token.op === '+' || token.op === '-') return { items: [] }
  const operators = field.operators ?? DEFAULT_OPERATORS
  // Where there is only one operator, it may be left out: what is typed behind the colon is the value.
  const op = token.op || (value && operators.length === 1 && operators[0])
  if (!op) return { items: operators.map((op) => operatorItem(typed, op)) }

  const valueItem = (value: string, label: string, hint: string): SearchSuggestion => {
    return { insert: filterHead(token) + quoteSearchValue(value), label, hint, final: true }
  }
  if (field.type === 'time') {
    const times = (/[<>]/.test(op) ? SPANS : DAYS).filter((time) => startsWith(time.value, value))
    return { items: times.map((time) => valueItem(time.value, op + time.value, time.hint)) }
  }
  if (!field.values?.length) return { items: [], valueContext: { field: typed, op, value, fdef: field } }
  const values = field.values.map(String).filter((known) => startsWith(known, value))
  return { items: values.slice(0, MOST).map((known) => valueItem(known, known, '')) }
}

function operatorItem(typed: string, op: SearchOperator): SearchSuggestion {
  return { insert: `${typed}:${op}`, label: op, hint: operatorRow(op).hint }
}

function fieldItems(fields: readonly SearchField[], start: string): SearchSuggestion[] {
  return fields
    .filter(({ name, alias }) => startsWith(name, start) || (alias && startsWith(alias, start)))
    .slice(0, MOST)
    .map(({ name, alias, label }) => ({ insert: `${alias || name}:`, label: alias || name, hint: label ?? '' }))
}
