import { maskSecret } from '#core/text/secrets'
import { isObject, textOf } from '#libs/values'
import { excerpt } from '../format/texts'

// The cluster writes down what a save changed: the values before and after it, as JSON texts.

/** The value, or the text itself where it is no JSON. */
export function parseJson(text: unknown): unknown {
  if (typeof text !== 'string') return text
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** What stands for a value; nothing where there is none. */
export function formatValue(value: unknown): string | undefined {
  if (value === undefined || value === null || value === '') return undefined
  return typeof value === 'object' ? JSON.stringify(value, maskSecret) : excerpt(String(value))
}

/** The same for a value that was stored as JSON text. Of pins only their ids are told. */
export function formatJsonValue(text: unknown): string | undefined {
  const value = parseJson(text)
  if (!Array.isArray(value)) return formatValue(value)
  if (!value.length) return undefined
  return value.every(pinName) ? value.map(pinName).join(', ') : formatValue(value)
}

/** A constant in an in-pin has no out-pin. */
export const pinName = (pin: unknown): string => (isObject(pin) ? textOf(pin.out_id || pin.in_id) : '')
