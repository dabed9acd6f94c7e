// How charts in a conversation write figures and times: always in English, whatever the computer's language.

import type { ChartColumn } from '#libs/assistant/charts'

const ABSENT = '—'
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']
const WEEKDAYS = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun']
const DAY_MS = 86_400_000

const isNumber = (value: unknown): value is number => Number.isFinite(value)

/** Makes each format once: that takes longer than many uses of it. A refused one is null. */
function kept<Made>(make: (key: string) => Made) {
  const all = new Map<string, Made | null>()
  return (key: string): Made | null => {
    if (!all.has(key)) {
      try {
        all.set(key, make(key))
      } catch {
        all.set(key, null)
      }
    }
    return all.get(key)!
  }
}

const numbers = (options: Intl.NumberFormatOptions) =>
  new Intl.NumberFormat('en-US', { signDisplay: 'negative', ...options })
const COMPACT = { notation: 'compact', maximumFractionDigits: 1 } as const
const SHORT = { maximumSignificantDigits: 2 }
/** For the marks of an axis: they are round numbers, which three digits tell whole. */
const MARK = { notation: 'compact', maximumSignificantDigits: 3 } as const

const plain = numbers({ maximumFractionDigits: 2 })
const short = numbers(SHORT)
/** Rounded like all others, such a figure would read as nothing, or as twice as much. */
const isTiny = (value: number): boolean => value !== 0 && Math.abs(value) < 0.01
const figure = (value: number): string => (isTiny(value) ? short : plain).format(value)
const compact = numbers(COMPACT)
const mark = numbers(MARK)
/** Figures and amounts come in the same styles. */
const figures = { full: plain, compact, tiny: short, mark }
const currencies = (options: Intl.NumberFormatOptions) =>
  kept((currency) => numbers({ style: 'currency', currency, ...options }))
const money = {
  full: currencies({}),
  compact: currencies({ minimumFractionDigits: 0, ...COMPACT }),
  tiny: currencies(SHORT),
  mark: currencies(MARK),
}

/** A value as a chart writes it in full. */
export function formatChartValue(value: unknown, format = 'number', currency?: string | null): string {
  if (!isNumber(value)) return ABSENT
  if (format === 'currency') {
    const style = isTiny(value) ? 'tiny' : 'full'
    return money[style](currency || 'EUR')?.format(value) ?? `${currency} ${figure(value)}`
  }
  if (format === 'percent')
    return `${isTiny(value * 10) ? short.format(value * 100) : figure(Math.round(value * 1000) / 10)}%`
  return format === 'duration' ? durationText(value) : figure(value)
}

/** Each mark says its own value: rounded, marks at the same distance would read as if they were not. */
const isMark = (value: number): boolean => value === Number(value.toPrecision(3))
const hasCents = (value: number): boolean => !Number.isInteger(value) && value === Number(value.toFixed(2))

function axisStyle(value: number): keyof typeof figures {
  if (isMark(value)) return 'mark'
  if (Math.abs(value) >= 1000) return 'compact'
  return isTiny(value) ? 'tiny' : 'full'
}

/** A value as an axis writes it: shorter. */
export function formatChartAxis(value: number, format = 'number', currency?: string | null): string {
  if (format === 'percent') {
    const percent = Number((value * 100).toPrecision(12))
    return `${isMark(percent) ? mark.format(percent) : figure(Math.abs(percent) < 1 ? percent : Math.round(percent))}%`
  }
  if (format === 'duration')
    return isMark(value) && Math.abs(value) < 10 ? `${mark.format(value)} s` : durationText(value)
  const style = axisStyle(value)
  if (format !== 'currency') return figures[style].format(value)
  return (money[style === 'mark' && hasCents(value) ? 'full' : style](currency || 'EUR') ?? compact).format(value)
}

const UNITS = [
  { name: 'd', length: 86_400, next: 'h', part: 3600 },
  { name: 'h', length: 3600, next: 'min', part: 60 },
  { name: 'min', length: 60, next: 's', part: 1 },
]

/** A duration in its two largest units. */
export function durationText(seconds: number): string {
  if (Math.abs(seconds) < 10 && !Number.isInteger(seconds)) return `${figure(seconds)} s`
  const size = Math.round(Math.abs(seconds))
  const sign = seconds < 0 ? '-' : ''
  const unit = UNITS.find(({ length }) => size >= length)
  if (!unit) return `${sign}${size} s`
  const rest = Math.floor((size % unit.length) / unit.part)
  return `${sign}${Math.floor(size / unit.length)} ${unit.name}${rest ? ` ${rest} ${unit.next}` : ''}`
}

const clocks = kept(
  (timeZone) =>
    new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      weekday: 'short',
    }),
)

export const isTimeZone = (value: unknown): value is string => typeof value === 'string' && clocks(value) !== null
/** Whether a number is a time that a calendar has. */
export const isTime = (value: unknown): value is number => isNumber(value) && Math.abs(value) <= 8.64e15

/** The calendar and clock of a time in a zone, or else in the computer's own. Months and weekdays count from 0. */
export function dateParts(ms: number, zone?: string | null) {
  const clock = zone && clocks(zone)
  if (!clock) {
    const date = new Date(ms)
    return {
      year: date.getFullYear(),
      month: date.getMonth(),
      day: date.getDate(),
      hour: date.getHours(),
      minute: date.getMinutes(),
      weekday: (date.getDay() + 6) % 7,
    }
  }
  const parts = new Map(clock.formatToParts(ms).map(({ type, value }) => [type, value]))
  const part = (name: Intl.DateTimeFormatPartTypes) => Number(parts.get(name))
  return {
    year: part('year'),
    month: part('month') - 1,
    day: part('day'),
    hour: part('hour'),
    minute: part('minute'),
    weekday: WEEKDAYS.indexOf(parts.get('weekday')!),
  }
}

type DateParts = ReturnType<typeof dateParts>

/** Tells whether two times fall on the same day. */
export function dayKey(ms: number, zone?: string | null): string {
  const { year, month, day } = dateParts(ms, zone)
  return `${year}-${month}-${day}`
}

const twoDigits = (value: number) => String(value).padStart(2, '0')
const clockText = ({ hour, minute }: DateParts) => `${twoDigits(hour)}:${twoDigits(minute)}`
const dayText = ({ day, month }: DateParts) => `${day} ${MONTHS[month]}`

export function dateTimeText(ms: unknown, mode: 'date' | 'time' = 'time', zone?: string | null): string {
  if (!isTime(ms)) return ABSENT
  const parts = dateParts(ms, zone)
  return `${dayText(parts)} ${parts.year}${mode === 'time' ? `, ${clockText(parts)}` : ''}`
}

/** The clock time alone, in the computer's own zone. */
export const timeOfDay = (ms: number): string => clockText(dateParts(ms))

/** A time without its year, as long as that is the current one. */
export function recentText(ms: unknown, now = Date.now(), zone?: string | null): string {
  if (!isTime(ms)) return ABSENT
  const parts = dateParts(ms, zone)
  const isRecent = parts.year === dateParts(now, zone).year
  return isRecent ? `${dayText(parts)}, ${clockText(parts)}` : dateTimeText(ms, 'time', zone)
}

/** The label of a time axis, as exact as its interval. */
export function tickText(ms: number, interval: string | null, acrossDays = false, zone?: string | null): string {
  const parts = dateParts(ms, zone)
  const day = acrossDays ? `${dayText(parts)} ` : ''
  if (interval === 'minute') return day + clockText(parts)
  if (interval === 'hour') return `${day}${twoDigits(parts.hour)}:00`
  if (interval === 'month' || interval === 'quarter') return `${MONTHS[parts.month]} ${parts.year}`
  return interval === 'year' ? String(parts.year) : dayText(parts)
}

/** The interval that suits times in their order. */
export function guessInterval(times: readonly number[]): 'hour' | 'day' | 'month' | 'year' {
  if (times.length < 2) return 'day'
  const days = (times.at(-1)! - times[0]!) / DAY_MS
  if (days <= 2) return 'hour'
  return days <= 120 ? 'day' : days <= 3 * 365 ? 'month' : 'year'
}

/** `zone` is where the chart's days begin, when it says so. */
export function chartCellText(
  value: unknown,
  { format = 'text', currency }: Partial<ChartColumn>,
  zone?: string | null,
): string {
  if (value === null || value === undefined) return ABSENT
  if (format === 'date') return dateTimeText(value, 'date', zone)
  if (format === 'time') return recentText(value, Date.now(), zone)
  if (format === 'text') return isNumber(value) ? figure(value) : String(value)
  return formatChartValue(value, format, currency)
}
