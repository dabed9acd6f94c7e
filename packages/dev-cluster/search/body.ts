import { ApiError } from '../errors'

// Reading a search body. What is not understood is refused by name: a typing error in a page must never read as
// "nothing found".

export function refuse(reason: string): never {
  throw new ApiError('INVALID_SEARCH', { reason })
}

/** The object at this place of the body, holding no keys but the known ones. */
export function optionsOf(input: unknown, place: string, known: readonly string[]): Record<string, unknown> {
  const options = objectOf(input, place)
  const unknown = Object.keys(options).filter((key) => !known.includes(key))
  if (unknown.length > 0) refuse(`Unknown in ${place}: ${unknown.join(', ')}`)
  return options
}

export function objectOf(input: unknown, place: string): Record<string, unknown> {
  if (!isObject(input)) refuse(`${place} must be an object`)
  return input
}

/** The one field that a clause names, with what it asks of it. */
export function fieldIn(input: unknown, place: string): [path: string, asked: unknown] {
  const [entry, ...more] = Object.entries(objectOf(input, place))
  if (!entry || more.length > 0) refuse(`${place} must name one field`)
  return entry
}

export function numberOf(input: unknown, place: string, fallback: number): number {
  if (input === undefined || input === null) return fallback
  const number = typeof input === 'string' && input.trim() === '' ? NaN : Number(input)
  if (Number.isNaN(number)) refuse(`${place} must be a number`)
  return number
}

export function textsOf(input: unknown, place: string): string[] {
  if (!Array.isArray(input) || !input.every((entry) => typeof entry === 'string')) refuse(`${place} must list texts`)
  return input
}

export function isObject(input: unknown): input is Record<string, unknown> {
  return typeof input === 'object' && input !== null && !Array.isArray(input)
}
