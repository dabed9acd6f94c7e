import type { Row } from '#components/format/row'
import { isObject, jsonIn, textOf } from '#libs/values'
import { storedWithoutAuth } from '../without-auth'

/** Reads an issue's payload: its fields, and the text to show and copy. A text that is no JSON is shown as it is. */
export function readPayload(payload: unknown): { fields: Row; text: string } {
  const stored = storedWithoutAuth(textOf(payload))
  const input = jsonIn(stored)
  if (input === undefined) return { fields: {}, text: stored }
  return { fields: isObject(input) ? input : {}, text: input ? JSON.stringify(input, null, 4) : '' }
}
