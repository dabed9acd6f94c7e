import { isTimeZone, shownAt } from '#libs/time-zones'

// Points in time as clusters write them, and clocks of any time zone.

const DATE = /^\d{4}-\d{2}-\d{2}([T ][\d:.]+(Z|[+-]\d{2}:?\d{2})?)?$/
/** The end of the year 9999. */
const LAST_MS = 253_402_300_799_999

/** In milliseconds since 1970, from seconds, milliseconds, microseconds or a date; null: it is none. */
export function toMs(value: unknown): number | null {
  const ms = typeof value === 'number' ? inMs(value) : typeof value === 'string' ? parsed(value.trim()) : NaN
  return Math.abs(ms) <= LAST_MS ? ms : null
}
function inMs(value: number): number {
  const size = Math.abs(value)
  if (size >= 1e14) return Math.round(value / 1000)
  return size >= 1e11 ? value : value * 1000
}
const parsed = (text: string): number => (DATE.test(text) ? Date.parse(text) : NaN)

/** Whether all are surely times: years and counts are too small for it. */
export const allTimes = (values: readonly unknown[]): boolean =>
  values.length > 0 &&
  values.every((value) =>
    typeof value === 'number' ? Math.abs(value) >= 1e9 : typeof value === 'string' && DATE.test(value.trim()),
  )

const ZONE = /^[A-Za-z_]+(\/[A-Za-z0-9_+-]+){0,2}$/
/** The time zone, when it has a name that this computer knows. */
export const knownZone = (value: unknown): string | null =>
  typeof value === 'string' && ZONE.test(value) && isTimeZone(value) ? value : null

/** A date that says in UTC what the clocks of a time zone showed; null: those of this computer. */
export const wallOf = (ms: number, zone: string | null): Date =>
  new Date(zone === null ? ms - new Date(ms).getTimezoneOffset() * 60_000 : shownAt(ms, zone))

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']
/** "3 Mar 2026, 09:05". */
export function clockWords(ms: number, zone: string | null): string {
  const wall = wallOf(ms, zone)
  const time = wall.toISOString().slice(11, 16)
  return `${wall.getUTCDate()} ${MONTHS[wall.getUTCMonth()]} ${wall.getUTCFullYear()}, ${time}`
}

/** What begins then, as "Mar 2026" for a month. */
export function spanWords(ms: number, interval: string, zone: string | null): string {
  const start = clockWords(ms, zone)
  const [day = ''] = start.split(',')
  if (interval === 'minute' || interval === 'hour') return start
  if (interval === 'year') return day.slice(-4)
  return interval === 'month' || interval === 'quarter' ? day.slice(day.indexOf(' ') + 1) : day
}
