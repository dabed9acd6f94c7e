import { isObject } from '#libs/values'
import { MOST_PINS } from '../../model/read-block'
import type { FieldRef } from '../../model/records'
import { readFieldRefs } from './field-ref'

const MARK = '__bp_fields__'

export const fieldsAsText = (fields: readonly FieldRef[]): string =>
  JSON.stringify({ [MARK]: fields.map(({ field, type, guid, type_subtype }) => ({ field, type, guid, type_subtype })) })

/** The fields in a text from the clipboard; null if it is about something else. */
export function fieldsInText(text: string | null): FieldRef[] | null {
  try {
    const copied: unknown = JSON.parse(text ?? '')
    const fields = isObject(copied) && copied[MARK]
    return Array.isArray(fields) ? readFieldRefs(fields.slice(0, MOST_PINS)) : null
  } catch {
    return null
  }
}
