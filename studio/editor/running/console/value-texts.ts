/** A part of the line that stands for a closed object. */
export interface Piece {
  readonly text: string
  readonly kind?: Kind | 'key'
  /** Whether the searched text is in the value of this key. */
  readonly isMatch?: boolean
}

type Kind = 'string' | 'number' | 'boolean' | 'null'

const MOST_KEYS = 3
const LONGEST_VALUE = 30
const LONGEST_PREVIEW = 60

export const isNested = (value: unknown): value is object => typeof value === 'object' && value !== null
export const kindOf = (value: unknown): Kind => (value === null ? 'null' : (typeof value as Kind))
export const textForm = (value: unknown): string => (typeof value === 'string' ? `"${value}"` : String(value))

/** Known texts of objects: while the operator types, every drawn object is searched again and again. */
const known = new WeakMap<object, string>()

/** The JSON of a value in small letters, for the search. */
export function jsonOf(value: unknown): string {
  const json = (isNested(value) && known.get(value)) || (JSON.stringify(value) ?? '').toLowerCase()
  if (isNested(value)) known.set(value, json)
  return json
}

/** Whether a text contains the searched one. An empty search matches nothing. */
export const holds = (text: string, searchText: string): boolean =>
  searchText !== '' && text.toLowerCase().includes(searchText.toLowerCase())

export const entryMatches = (key: string, value: unknown, searchText: string): boolean =>
  holds(key, searchText) || holds(jsonOf(value), searchText)

const shortForm = (value: unknown): Piece => {
  if (!isNested(value)) return { text: textForm(value), kind: kindOf(value) }
  return { text: Array.isArray(value) ? `Array(${value.length})` : '{…}' }
}

function isShort(entries: readonly [string, unknown][]): boolean {
  const plain = entries.flatMap(([, value]) => (isNested(value) ? [] : textForm(value).length))
  const length = [...entries.map(([key]) => key.length), ...plain].reduce((sum, each) => sum + each, 0)
  return plain.every((each) => each <= LONGEST_VALUE) && length <= LONGEST_PREVIEW
}

/** The line that stands for a closed list or object. */
export function previewOf(value: object, searchText: string): Piece[] {
  if (Array.isArray(value)) return [shortForm(value)]
  const entries = Object.entries(value)
  if (!entries.length) return [{ text: '{}' }]
  const keyPiece = (key: string, isMatch: boolean): Piece => ({ text: key, kind: 'key', isMatch })

  if (entries.length <= MOST_KEYS && isShort(entries)) {
    const pieces = entries.flatMap(([key, item], at) => [
      { text: at ? ', ' : '{' },
      keyPiece(key, entryMatches(key, item, searchText)),
      { text: ': ' },
      shortForm(item),
    ])
    return [...pieces, { text: '}' }]
  }

  const found = entries.filter(([key, item]) => entryMatches(key, item, searchText)).map(([key]) => key)
  if (!found.length) return [{ text: '{…}' }]
  const others = found.length - MOST_KEYS
  const named = found
    .slice(0, MOST_KEYS)
    .flatMap((key, at) => [{ text: at ? ', ' : '{' }, keyPiece(key, holds(key, searchText))])
  return [...named, { text: others > 0 ? `, +${others}…}` : '…}' }]
}
