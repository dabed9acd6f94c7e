import type { Row } from '#components/format/row'
import { isObject, textOf } from '#libs/values'

/** What came with an issue: its fields, and the text to show and copy. One that is no JSON is shown as it is. */
export function readPayload(payload: unknown): { fields: Row; text: string } {
  const text = textOf(payload)
  try {
    const parsed: unknown = text && JSON.parse(text)
    return { fields: isObject(parsed) ? parsed : {}, text: parsed ? JSON.stringify(parsed, null, 4) : '' }
  } catch {
    return { fields: {}, text }
  }
}
