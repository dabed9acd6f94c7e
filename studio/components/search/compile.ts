import { findField, type SearchField, type SearchOperator, type SearchSchema } from './query'
import { isQuoted } from './quote'
import { dayOf, thresholdOf } from './times'
import { tokenizeSearch } from './tokenize'

/** A condition of the cluster's search, as { term: { 'name.keyword': 'orders' } }. */
export type SearchClause = Record<string, unknown>

export interface CompiledSearch {
  must: SearchClause[]
  mustNot: SearchClause[]
  freeText: string
}

const OPPOSITES = new Map<SearchOperator, SearchOperator>([
  ['!=', '='],
  ['!~', '~'],
  ['-', '+'],
])
const LIMITS: Partial<Record<SearchOperator, string>> = { '>': 'gt', '<': 'lt', '>=': 'gte', '<=': 'lte' }
// A time span names no exact moment, so ">" and ">=" mean the same.
const TIME_LIMITS: Partial<Record<SearchOperator, string>> = { '>': 'gte', '>=': 'gte', '<': 'lt', '<=': 'lt' }

/** Turns a search text into conditions for the cluster. A filter without sense (`count:>abc`) is left out. */
export function compileSearch(text: string | null | undefined, schema?: SearchSchema): CompiledSearch {
  const must: SearchClause[] = []
  const mustNot: SearchClause[] = []
  const words: string[] = []
  for (const token of tokenizeSearch(text, schema)) {
    const field = schema?.fields ? findField(schema, token.field) : { name: token.field ?? '' }
    if (token.kind === 'free' || !field) {
      words.push(token.text)
      continue
    }
    const op = token.op || '='
    const isList = op === '=' && !isQuoted(token) && token.value.includes(',')
    const clause = clauseOf(field, OPPOSITES.get(op) ?? op, token.value, isList)
    if (clause) (OPPOSITES.has(op) ? mustNot : must).push(clause)
  }
  return { must, mustNot, freeText: words.join(' ') }
}

function clauseOf(field: SearchField, op: SearchOperator, value: string, isList: boolean): SearchClause | null {
  const { name } = field
  if (op === '+') return { exists: { field: name } }
  if (field.type === 'time') return timeClause(name, op, value)
  if (op === '=') return isList ? anyOf(field, value) : equals(field, value)
  if (op === '~') return { wildcard: { [name]: { value: `*${value}*`, case_insensitive: true } } }
  const number = Number.parseFloat(value)
  return Number.isFinite(number) ? { range: { [name]: { [LIMITS[op]!]: number } } } : null
}

function timeClause(name: string, op: SearchOperator, value: string): SearchClause | null {
  const day = dayOf(value)
  const limit = TIME_LIMITS[op]
  if (!limit) return day && { range: { [name]: { gte: day.start, lt: day.end } } }
  const threshold = day?.start ?? thresholdOf(value)
  return threshold === null ? null : { range: { [name]: { [limit]: threshold } } }
}

const exactName = ({ name, type }: SearchField) => (type === 'number' || type === 'keyword' ? name : `${name}.keyword`)

function term(field: SearchField, value: string): SearchClause {
  const asked = field.caseInsensitive ? { value, case_insensitive: true } : value
  return { term: { [exactName(field)]: asked } }
}

function equals(field: SearchField, value: string): SearchClause {
  const word = value.toLowerCase()
  return word === 'true' || word === 'false' ? { term: { [field.name]: word === 'true' } } : term(field, value)
}

function anyOf(field: SearchField, list: string): SearchClause {
  const values = list
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean)
  if (!field.caseInsensitive) return { terms: { [exactName(field)]: values } }
  const should = values.map((value) => term(field, value))
  return should.length === 1 ? should[0]! : { bool: { should, minimum_should_match: 1 } }
}
