import { isObject } from '#libs/values'

// A program's lines are read field by field: what isn't there, or isn't of its kind, reads as nothing.

export type Fields = Record<string, unknown>

export const fieldsOf = (value: unknown): Fields => (isObject(value) ? value : {})

/** The fields in a text that may not be JSON. */
export function fieldsIn(text: string): Fields {
  try {
    return fieldsOf(JSON.parse(text))
  } catch {
    return {}
  }
}
