import dayjs from 'dayjs'
import relativeTime from 'dayjs/plugin/relativeTime'
import { customRef } from 'vue'

dayjs.extend(relativeTime)

const DATE = 'DD-MM-YYYY'
const DATE_TIME = `${DATE} HH:mm`
const THREE_DAYS = 3 * 24 * 60 * 60
const REDRAW_MS = 30_000

/** The current time. Texts that a page derives from it are drawn again as time goes by. */
const now = customRef((track, trigger) => {
  setInterval(trigger, REDRAW_MS)
  const get = () => {
    track()
    return dayjs()
  }
  return { get, set() {} }
})

const SEPARATORS: Record<string, string> = { none: '', comma: ',', dot: '.' }
const ROUNDINGS: Record<string, (value: number) => number> = { ceil: Math.ceil, floor: Math.floor, round: Math.round }

const approximate = (value: number, options: Intl.NumberFormatOptions) =>
  new Intl.NumberFormat('en', { notation: 'compact', ...options }).format(value).toLowerCase()

/** The number that a text begins with, times a power of ten. */
function scaled(text: string, factor: number): number {
  const value = (Number.parseFloat(text) || 0) * factor
  return Number(value.toPrecision(15)) // 19.99 * 1000 is 19989.999999999996
}

/** Dates and numbers as the pages write them. Times are unix seconds, shown in this machine's time zone. */
export const Format = {
  dateCustom: (seconds: number, pattern: string): string => dayjs.unix(seconds).format(pattern),
  time: (seconds: number): string => Format.dateCustom(seconds, 'HH:mm'),
  date: (seconds: number): string => Format.dateCustom(seconds, DATE),
  dateTime: (seconds: number): string => Format.dateCustom(seconds, DATE_TIME),

  /** The time since then, as "5 minutes ago", however long it is. */
  ago: (seconds: number): string => dayjs.unix(seconds).from(now.value),

  /** The time since then, as "5 minutes ago", or the date and time when it is more than three days back. */
  dateHuman(seconds: number): string {
    const past = now.value.unix() - Math.floor(seconds)
    return past > THREE_DAYS ? Format.dateTime(seconds) : Format.ago(seconds)
  },

  /** The length of a span, as "5 minutes". */
  readableNowPlusSeconds(seconds: number): string {
    const start = dayjs()
    return start.add(seconds, 'second').from(start, true)
  },

  approx: (value: number, options: Intl.NumberFormatOptions = {}): string => approximate(value, options),

  compactNumber(value: unknown): string {
    const number = Number(value)
    return Number.isFinite(number) ? approximate(number, { maximumFractionDigits: 1 }) : String(value || 0)
  },

  /** Separators are given as text, or by the names "none", "comma" and "dot". */
  number(
    value: number | string,
    divisor = 1,
    decimals = 0,
    thousands = '',
    decimalMark = ',',
    rounding = 'none',
  ): string {
    const divided = Number(value) / divisor
    const rounded = ROUNDINGS[rounding]?.(divided) ?? divided
    const marks: Partial<Record<Intl.NumberFormatPartTypes, string>> = {
      group: SEPARATORS[thousands] ?? thousands,
      decimal: SEPARATORS[decimalMark] ?? decimalMark,
    }
    return new Intl.NumberFormat('en', {
      minimumFractionDigits: decimals,
      maximumFractionDigits: decimals,
      signDisplay: 'negative',
    })
      .formatToParts(Number.isFinite(rounded) ? rounded : 0)
      .map(({ type, value: text }) => marks[type] ?? text)
      .join('')
  },

  /** An amount in thousandths, as "12,50". */
  price: (thousandths: number): string => Format.number(thousandths, 1000, 2),
  priceFromString: (text: string): number => scaled(text.replace(',', '.').replace(/[^\d.-]/g, ''), 1000),
  decimal: (hundredths: number): string => Format.number(hundredths, 100, 2),
  decimalToString: (text: string): number => scaled(text.replace(',', '.'), 100),
}
