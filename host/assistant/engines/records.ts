import { fieldsOf, jsonIn } from '#libs/values'

// A program's lines are read field by field: what isn't there, or isn't of its kind, reads as nothing.

export type Fields = Record<string, unknown>

/** The fields in a text that may not be JSON. */
export const fieldsIn = (text: string): Fields => fieldsOf(jsonIn(text))
