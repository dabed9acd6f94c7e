import { beginOf } from '#libs/letters'
import type { PinEntry } from './records'
import { isPinLiteral } from './wires'

/** The constant of a pin: the first one for it in its block's `in_pins`. */
export const findPinLiteral = (entries: readonly PinEntry[], id: string): PinEntry | undefined =>
  entries.find((entry) => entry.in_id === id && isPinLiteral(entry))

export const setPinLiteral = (entries: readonly PinEntry[], id: string, value: unknown): PinEntry[] =>
  entries.map((entry) => (entry.in_id === id && isPinLiteral(entry) ? { ...entry, value } : entry))

export const removePinLiteral = (entries: readonly PinEntry[], id: string): PinEntry[] =>
  entries.filter((entry) => entry.in_id !== id || !isPinLiteral(entry))

const jsonOf = (value: unknown): string => JSON.stringify(value) ?? 'null'

/** The text with which an editor of the value starts. */
export const literalText = (value: unknown): string => (typeof value === 'string' ? value : jsonOf(value))

/** The value as the block shows it, shortened. */
export function shortLiteralText(value: unknown): string {
  const text = jsonOf(value)
  return text.length > 24 ? `${beginOf(text, 21)}...` : text
}

export type ParsedLiteral = { ok: true; value: unknown } | { ok: false; error: string }

/** Reads a typed constant. The value keeps its type: what was a text stays one, whatever is typed. */
export function parsePinLiteral(text: string, current: unknown): ParsedLiteral {
  // Wide digits become usual ones, since some input methods write them.
  const trimmed = text.trim().normalize('NFKC')
  switch (typeof current) {
    case 'string':
      return { ok: true, value: text }
    case 'number': {
      const value = trimmed ? Number(trimmed) : NaN
      if (!Number.isFinite(value)) return { ok: false, error: 'This pin holds a number.' }
      // An integer with too many digits is refused: a long order number would be stored as a different one.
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
