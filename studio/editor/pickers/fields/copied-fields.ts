import { isObject } from '#libs/values'
import { MOST_PINS } from '../../model/read-block'
import type { FieldRef } from '../../model/records'
import { readFieldRefs } from './field-ref'

const MARK = '__bp_fields__'

export const fieldsAsText = (fields: readonly FieldRef[]): string =>
  JSON.stringify({ [MARK]: fields.map(({ field, type, guid, type_subtype }) => ({ field, type, guid, type_subtype })) })

/** The fields in a text that any program may have put on the clipboard; null when it isn't about fields. */
export function fieldsInText(text: string | null): FieldRef[] | null {
  try {
    const copied: unknown = JSON.parse(text ?? '')
    const fields = isObject(copied) && copied[MARK]
    return Array.isArray(fields) ? readFieldRefs(fields.slice(0, MOST_PINS)) : null
  } catch {
    return null
  }
}
