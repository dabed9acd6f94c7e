import { isObject } from './body'

export type ValueTest = (value: unknown) => boolean
export type TextTest = (text: string) => boolean

export interface Field {
  /** Asked for as exact text: the path ended in "keyword". */
  readonly exact: boolean
  /** Whether any value found on the path, through objects and all entries of lists, passes. */
  some(record: object, test: ValueTest): boolean
}

const EXACT = '.keyword'

export function fieldOf(path: string): Field {
  const exact = path.endsWith(EXACT)
  const name = exact ? path.slice(0, -EXACT.length) : path
  if (name === '_all') return { exact, some: someText }
  const keys = name.split('.')
  const first = keys[0] as string
  return {
    exact,
    // Looked at first: most records lack most of the fields that a search box asks for.
    some(record, test) {
      const value = (record as Record<string, unknown>)[first]
      return value !== undefined && someValue(value, keys, 1, test)
    },
  }
}

/** A value as text; objects have none. */
export function textOf(value: unknown): string | undefined {
  if (typeof value === 'string') return value
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : undefined
}

export function asText(test: TextTest): ValueTest {
  return (value) => {
    const text = textOf(value)
    return text !== undefined && test(text)
  }
}

/** The first value on the path. */
export function firstValue(field: Field, record: object): unknown {
  let first: unknown
  field.some(record, (value) => {
    first = value
    return value !== null
  })
  return first
}

function someValue(value: unknown, keys: readonly string[], depth: number, test: ValueTest): boolean {
  if (Array.isArray(value)) {
    for (const entry of value) if (someValue(entry, keys, depth, test)) return true
    return false
  }
  if (depth === keys.length) return value !== undefined && test(value)
  if (typeof value !== 'object' || value === null) return false
  return someValue((value as Record<string, unknown>)[keys[depth] as string], keys, depth + 1, test)
}

// `_meta` holds the name of the collection: whoever searches for that would find every record.
const NO_TEXTS = new Set(['_meta', 'unsaved'])

function someText(record: object, test: ValueTest): boolean {
  return Object.entries(record).some(([key, value]) => !NO_TEXTS.has(key) && someTextWithin(value, test))
}

function someTextWithin(value: unknown, test: ValueTest): boolean {
  if (typeof value === 'string') return test(value)
  if (Array.isArray(value)) return value.some((entry) => someTextWithin(entry, test))
  return isObject(value) && Object.values(value).some((entry) => someTextWithin(entry, test))
}
