import { Format } from '#core/text/format'
import { numberOf } from '#components/format/row'

export const UNKNOWN = '—'

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

export function byteSize(value: unknown): string {
  if (typeof value !== 'number' || !Number.isFinite(value)) return UNKNOWN
  const unit = value < 1 ? 0 : Math.min(Math.floor(Math.log2(value) / 10), UNITS.length - 1)
  const size = value / 1024 ** unit
  return `${size.toFixed(unit === 0 || size >= 100 ? 0 : 1)} ${UNITS[unit]}`
}

export function cacheHitRate(hits: unknown, misses: unknown): string {
  const all = numberOf(hits) + numberOf(misses)
  return all > 0 ? `${Math.round((numberOf(hits) / all) * 100)}%` : UNKNOWN
}

export const wholeNumber = (value: unknown): string =>
  typeof value === 'number' ? Format.number(value, 1, 0) : UNKNOWN

/** A number in groups of three digits, as 1.234.567. */
export const groupedNumber = (value: unknown): string =>
  typeof value === 'number' ? Format.number(value, 1, 0, 'dot') : UNKNOWN
