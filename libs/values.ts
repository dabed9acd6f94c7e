// Helpers for values that nobody vouches for, from a page, a cluster, a file or a link, and for whatever was thrown.

/** An object that is no list. */
export const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The fields of an object; none of anything else. */
export const fieldsOf = (value: unknown): Record<string, unknown> => (isObject(value) ? value : {})

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
/** The objects in a list; none in anything else. */
export const recordsIn = (value: unknown): Record<string, unknown>[] => listOf(value).filter(isObject)

/** The value as text; a missing one, or one that has no text of its own, as the empty text. */
export const textOf = (value: unknown): string =>
  value === undefined || typeof value === 'object' ? '' : String(value)

/** The value of a JSON text, or `otherwise` if the text is none. */
export function jsonIn(text: string, otherwise?: unknown): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return otherwise
  }
}

/** Why a `fetch` failed: the error itself says only that it did. */
export const causeOf = (error: unknown): unknown => (error instanceof Error && error.cause ? error.cause : error)

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))
