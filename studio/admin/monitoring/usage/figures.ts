import { Format } from '#core/format'
import { DAY, HOUR, MINUTE } from '../../dashboards/cluster-stats'

const UNITS = [
  [DAY, 'd'],
  [HOUR, 'h'],
  [MINUTE, 'm'],
  [1, 's'],
] as const

/** How long a node has been up, as "12d 3h", "1h" or "4m"; both times in unix seconds. */
export function formatUptime(since: number | undefined, now: number): string {
  if (!since) return '-'
  const age = Math.floor(now) - since
  const first = UNITS.findIndex(([length]) => age >= length)
  const [length, unit] = UNITS[first] ?? [1, 's']
  const [smaller, smallerUnit] = UNITS[first + 1] ?? [1, '']
  const rest = Math.floor((age % length) / smaller)
  const whole = `${Math.floor(age / length)}${unit}`
  return length >= HOUR && rest > 0 ? `${whole} ${rest}${smallerUnit}` : whole
}

const UNKNOWN = '–'

/** A field of a month's totals. */
export const finite = (value: unknown): number | null =>
  value === null || value === undefined || value === '' || !Number.isFinite(Number(value)) ? null : Number(value)

export const niceCounter = (count: number | null): string => (count === null ? UNKNOWN : Format.approx(count))

export const niceGB = (size: number | null): string => (size === null ? UNKNOWN : size < 1 ? '< 1' : size.toFixed(2))

/** "20.4.1-9f3c1a7be20d4488" is the version and the build that it is. */
export function versionAndBuild(current: unknown): { version: string; build: string } {
  const [version, build] = String(current ?? '').split('-')
  return { version: version || '-', build: build?.slice(0, 12) || '-' }
}
