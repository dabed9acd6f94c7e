import { beginOf } from '#libs/letters'
import type { PinEntry } from './records'
import { isPinLiteral } from './wires'

/** A pin's constant: the first that its block's `in_pins` hold. */
export const findPinLiteral = (entries: readonly PinEntry[], id: string): PinEntry | undefined =>
  entries.find((entry) => entry.in_id === id && isPinLiteral(entry))

export const setPinLiteral = (entries: readonly PinEntry[], id: string, value: unknown): PinEntry[] =>
  entries.map((entry) => (entry.in_id === id && isPinLiteral(entry) ? { ...entry, value } : entry))

export const removePinLiteral = (entries: readonly PinEntry[], id: string): PinEntry[] =>
  entries.filter((entry) => entry.in_id !== id || !isPinLiteral(entry))

const jsonOf = (value: unknown): string => JSON.stringify(value) ?? 'null'

/** What an editor of the value starts with. */
export const literalText = (value: unknown): string => (typeof value === 'string' ? value : jsonOf(value))

/** What a block shows of it. */
export function shortLiteralText(value: unknown): string {
  const text = jsonOf(value)
  return text.length > 24 ? `${beginOf(text, 21)}...` : text
}

export type ParsedLiteral = { ok: true; value: unknown } | { ok: false; error: string }

/** A pin keeps the kind of its value: what was a text stays one, whatever is typed. */
export function parsePinLiteral(text: string, current: unknown): ParsedLiteral {
  // Input methods write wide digits too.
  const trimmed = text.trim().normalize('NFKC')
  switch (typeof current) {
    case 'string':
      return { ok: true, value: text }
    case 'number': {
      const value = trimmed ? Number(trimmed) : NaN
      if (!Number.isFinite(value)) return { ok: false, error: 'This pin holds a number.' }
      // An order number of twenty digits would be stored as that of another order.
      const isChanged = /^[-+]?\d+$/.test(trimmed) && BigInt(value) !== BigInt(trimmed.replace('+', ''))
      return isChanged
        ? { ok: false, error: `That many digits would be stored as ${BigInt(value)}.` }
        : { ok: true, value }
    }
    case 'boolean': {
      const word = trimmed.toLowerCase()
      if (word === 'true' || word === 'false') return { ok: true, value: word === 'true' }
      return { ok: false, error: 'This pin holds true or false.' }
    }
    default:
      try {
        return { ok: true, value: JSON.parse(text) as unknown }
      } catch (error) {
        return { ok: false, error: `This is not valid JSON: ${(error as Error).message}` }
      }
  }
}
