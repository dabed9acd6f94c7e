const ABSENT = '—'
const BYTES = ['KB', 'MB', 'GB', 'TB']

/** The value as a number; null when it is missing or no finite number. */
export function numberIn(value: unknown): number | null {
  if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === '')) return null
  const number = Number(value)
  return Number.isFinite(number) ? number : null
}

const rounded = (value: number, decimals: number) => Number(value.toFixed(decimals))

export function formatPlain(value: unknown): string {
  if (value === undefined || value === null) return ABSENT
  const number = numberIn(value)
  return String(number === null ? value : rounded(number, 2))
}

/** Writes a number with three digits that count, as "1.23k", "15.5k" or "2.35M". */
export function formatCompact(value: number): string {
  const short = (number: number) => rounded(number, Math.abs(number) >= 100 ? 0 : Math.abs(number) >= 10 ? 1 : 2)
  const thousands = short(value / 1000)
  return Math.abs(thousands) < 1000 ? `${thousands}k` : `${short(value / 1_000_000)}M`
}

/** Writes a value that counts thousands: 0.25 is 250, 2500 is 2.5M. */
function formatThousands(value: number, unit: string): string {
  const whole = value * 1000
  if (Math.abs(whole) < 1000) return String(Math.round(whole))
  return Math.abs(whole) < 1_000_000 ? formatPlain(value) + unit : `${formatPlain(whole / 1_000_000)}M`
}

function formatBytes(value: number): string {
  if (Math.abs(value) < 1024) return `${formatPlain(value)} B`
  const power = Math.min(Math.floor(Math.log2(Math.abs(value)) / 10), BYTES.length)
  const scaled = value / 1024 ** power
  return `${rounded(scaled, Math.abs(scaled) >= 100 ? 0 : 1)} ${BYTES[power - 1]}`
}

/** A value as the axis, the tooltip and the average lines write it. The unit stands behind the number. */
export function formatValue(value: unknown, unit = ''): string {
  if (value === undefined || value === null) return ABSENT
  const number = numberIn(value)
  if (number === null) return formatPlain(value) + unit
  const kind = unit.trim().toUpperCase()
  if (unit === 'K' || unit === 'k') return formatThousands(number, unit)
  if (kind === 'MB' && Math.abs(number) >= 1000) return `${formatPlain(number / 1000)} GB`
  if (kind === 'B') return formatBytes(number)
  if (unit === '' && Math.abs(number) >= 1000) return formatCompact(number)
  return formatPlain(number) + unit
}
