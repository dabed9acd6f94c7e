import type { SearchConfig, SearchField, SearchOperator, SearchToken } from './query'

type Names = SearchConfig | readonly (string | SearchField)[] | ReadonlySet<string> | null | undefined

const BLANKS = /\s*/y
const WORD = /\S*/y
// "+" and "-" need the colon: words may hold them.
const OPERATOR_FORM = /([^\s:]+?)(!=|!~|>=|<=|=|~|>|<)/y
const COLON_FORM = /([^\s:]*):(!=|!~|>=|<=|=|~|>|<|\+|-)?/y
// A quoted text. A backslash takes the next character as it stands; a quote that is never closed runs to the end.
const QUOTED = /(["'])((?:\\[^]|(?!\1)[^\\])*(?:\\$)?)\1?/y

function matchAt(pattern: RegExp, source: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at
  return pattern.exec(source)
}

/** The filters and words of a search text. Every character that is no blank belongs to exactly one token. */
export function tokenizeSearch(text: string | null | undefined, schema?: Names): SearchToken[] {
  const source = text ?? ''
  const names = namesOf(schema)
  const tokens: SearchToken[] = []
  const skipBlanks = (from: number) => from + matchAt(BLANKS, source, from)![0].length
  for (let at = skipBlanks(0); at < source.length; at = skipBlanks(tokens.at(-1)!.end)) {
    tokens.push(filterAt(source, at, names) ?? wordAt(source, at))
  }
  return tokens
}

function wordAt(source: string, start: number): SearchToken {
  const text = matchAt(WORD, source, start)![0]
  return { text, start, end: start + text.length, kind: 'free', value: text }
}

function filterAt(source: string, start: number, names: ReadonlySet<string>): SearchToken | null {
  let sep: SearchToken['sep'] = ''
  // Operators come first, so that a colon in the value (`uri=https://...`) is no separator.
  let head = matchAt(OPERATOR_FORM, source, start)
  if (!head || !names.has(head[1]!)) {
    sep = ':'
    head = matchAt(COLON_FORM, source, start)
  }
  if (!head) return null
  const op = (head[2] ?? '') as SearchOperator | ''
  const { value, end } = valueAt(source, start + head[0].length, op)
  return { text: source.slice(start, end), start, end, kind: 'field', field: head[1]!, sep, op, value }
}

function valueAt(source: string, start: number, op: string): { value: string; end: number } {
  if (op === '+' || op === '-') return { value: '', end: start }
  const quoted = matchAt(QUOTED, source, start)
  if (quoted) return { value: quoted[2]!.replace(/\\([^])/g, '$1'), end: start + quoted[0].length }
  const value = matchAt(WORD, source, start)![0]
  return { value, end: start + value.length }
}

function namesOf(schema: Names): ReadonlySet<string> {
  if (schema instanceof Set) return schema
  const fields = Array.isArray(schema) ? schema : ((schema as SearchConfig | null | undefined)?.fields ?? [])
  const names = (field: string | SearchField) => (typeof field === 'string' ? field : [field.name, field.alias ?? ''])
  return new Set(fields.flatMap(names))
}
