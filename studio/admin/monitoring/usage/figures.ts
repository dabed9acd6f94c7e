import { Format } from '#core/text/format'

const UNKNOWN = '–'

/** A field of a month's totals as a number, or null if it holds none. */
export const finite = (value: unknown): number | null =>
  value === null || value === undefined || value === '' || !Number.isFinite(Number(value)) ? null : Number(value)

export const niceCounter = (count: number | null): string => (count === null ? UNKNOWN : Format.approx(count))

export const niceGB = (size: number | null): string => (size === null ? UNKNOWN : size < 1 ? '< 1' : size.toFixed(2))

/** "20.4.1-9f3c1a7be20d4488" is the version and the build that it is. */
export function versionAndBuild(current: unknown): { version: string; build: string } {
  const [version, build] = String(current ?? '').split('-')
  return { version: version || '-', build: build?.slice(0, 12) || '-' }
}
