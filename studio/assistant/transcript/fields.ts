import { beginOf } from '#libs/letters'

// Events come from the disk, too, and from other versions of the studio: whatever doesn't fit counts as missing.

export const textIn = (value: unknown, most: number): string | null =>
  typeof value !== 'string' ? null : value.length > most ? beginOf(value, most) : value

export const numberIn = (value: unknown): number | null => (Number.isFinite(value) ? (value as number) : null)

/** A count of something; 0: none. */
export const countIn = (value: unknown): number =>
  Number.isInteger(value) && (value as number) > 0 ? (value as number) : 0

const matching =
  (form: RegExp) =>
  (value: unknown): string | null =>
    typeof value === 'string' && form.test(value) ? value : null

export const engineIn = matching(/^[a-z]{2,16}$/)
export const versionIn = matching(/^\d+\.\d+\.\d+$/)
export const itemNameIn = matching(/^[a-z][a-z0-9_]{0,60}$/i)
export const conversationIn = matching(/^conv-[a-z0-9]{8,40}$/)
