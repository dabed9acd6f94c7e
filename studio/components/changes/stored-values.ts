import { maskSecret } from '#core/text/secrets'
import { isObject, jsonIn, textOf } from '#libs/values'
import { excerpt } from '../format/texts'

// The cluster writes down what a save changed: the values before and after it, as JSON texts.

/** Parses JSON text. Any other text is returned as it is. */
export const parseJson = (text: unknown): unknown => (typeof text === 'string' ? jsonIn(text, text) : text)

/** A value as lists of changes show it; undefined when it is empty. */
export function formatValue(value: unknown): string | undefined {
  if (value === undefined || value === null || value === '') return undefined
  return typeof value === 'object' ? JSON.stringify(value, maskSecret) : excerpt(String(value))
}

/** Formats a value that was stored as JSON text. A list of pins is shown by their ids. */
export function formatJsonValue(text: unknown): string | undefined {
  const value = parseJson(text)
  if (!Array.isArray(value)) return formatValue(value)
  if (!value.length) return undefined
  return value.every(pinName) ? value.map(pinName).join(', ') : formatValue(value)
}

/** The id of a pin. A constant in an in-pin has no out-pin, so the in-pin names it. */
export const pinName = (pin: unknown): string => (isObject(pin) ? textOf(pin.out_id || pin.in_id) : '')
