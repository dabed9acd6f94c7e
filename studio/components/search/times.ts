const SECOND = 1000
const DAY = 86_400 * SECOND
const UNITS: Record<string, number> = { s: SECOND, m: 60 * SECOND, h: 3600 * SECOND, d: DAY, w: 7 * DAY }
const DAYS_AGO = new Map([
  ['today', 0],
  ['yesterday', 1],
])

/** The moment that lies a span such as "24h" or "7d" back, in milliseconds. */
export function thresholdOf(span: string): number | null {
  const [, count, unit] = /^(\d+)([smhdw])$/.exec(span) ?? []
  return unit ? Date.now() - Number(count) * UNITS[unit]! : null
}

/** "today" or "yesterday" by this machine's clock, in milliseconds. A day on which clocks change has 23 or 25 hours. */
export function dayOf(word: string): { start: number; end: number } | null {
  const ago = DAYS_AGO.get(word)
  if (ago === undefined) return null
  const now = new Date()
  const midnight = (before: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - before).getTime()
  return { start: midnight(ago), end: midnight(ago - 1) }
}
