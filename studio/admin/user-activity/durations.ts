import { counted } from '#components/format/texts'

const UNITS = { day: 86_400, hour: 3600, minute: 60 }

/** A time in words, as "1 day 2 hours". Seconds count only if there is nothing longer. */
export function totalInWords(total: number): string {
  if (!total) return 'No activity'
  let left = Math.floor(total)
  const parts = Object.entries(UNITS).map(([unit, length]) => {
    const count = Math.floor(left / length)
    left -= count * length
    return count ? counted(count, unit) : ''
  })
  return parts.filter(Boolean).join(' ') || (left ? counted(left, 'second') : 'Less than a second')
}

/** The share of the full bar in percent. It can exceed 100 if the operator has made the bar shorter. */
export const percentageOf = (total: number, full: number): number =>
  total && full ? Math.round((total / full) * 1000) / 10 : 0

const TONES = [
  [100, 'ok'],
  [75, 'info'],
  [50, 'warn'],
] as const
export const toneOf = (percentage: number): string => TONES.find(([from]) => percentage >= from)?.[1] ?? 'bad'

export const minutes = (seconds: number): number => Math.round(seconds / 60)

export function averageOf(totals: readonly number[]): number {
  const active = totals.filter(Boolean)
  return active.length ? active.reduce((sum, total) => sum + total, 0) / active.length : 0
}
