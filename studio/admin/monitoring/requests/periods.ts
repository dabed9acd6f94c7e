import type { SearchClause } from '#components/search/compile'
import { Format } from '#core/text/format'
import { isObject } from '#libs/values'

const HOUR = 3600
const DAY = 24 * HOUR

/** The periods of the log, with their seconds before now. The one for all of the log has none. */
export const periodPresets = [
  { value: '15m', label: '15m', seconds: HOUR / 4 },
  { value: '1h', label: '1h', seconds: HOUR },
  { value: '6h', label: '6h', seconds: 6 * HOUR },
  { value: '24h', label: '24h', seconds: DAY },
  { value: '7d', label: '7d', seconds: 7 * DAY },
  { value: '30d', label: '30d', seconds: 30 * DAY },
  { value: 'all', label: 'All', seconds: 0 },
] as const
export type Period = (typeof periodPresets)[number]['value']

/** The period when neither the page's history nor a link names one. */
const FIRST: Period = '1h'

/** The period that this page of the window's history had when it was left, or else that of the link to it. */
export function firstPeriod(state: unknown, link: unknown): Period {
  const kept = isObject(state) ? state.period : undefined
  const named = [kept, link].map((name) => periodPresets.find(({ value }) => value === name)?.value)
  return named.find(Boolean) ?? FIRST
}

/** The search conditions for a period, and the period in words. It counts back from `now`, in unix seconds. */
export function periodUntil(now: number, period: Period): { must: readonly SearchClause[]; range: string } {
  const { seconds } = periodPresets.find(({ value }) => value === period)!
  if (!seconds) return { must: [], range: 'All time' }
  const gte = Math.floor(now) - seconds
  const range = `${Format.dateTime(gte)}\u00a0 → \u00a0${Format.dateTime(now)}`
  return { must: [{ range: { '_meta.created': { gte } } }], range }
}
