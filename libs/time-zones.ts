// The calendar and the clocks of any time zone, also on the days when clocks change. Times are in milliseconds; what a
// clock shows is written as if the clock went by UTC.

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** By how much the clocks are ahead of UTC at a time. */
type Clock = (time: number) => number

/** One for each zone: a formatter costs far more than its use. */
const clocks = new Map<string, Clock>()

export function isTimeZone(name: unknown): name is string {
  try {
    return typeof name === 'string' && Boolean(clockOf(name))
  } catch {
    return false
  }
}

function clockOf(zone: string): Clock {
  const known = clocks.get(zone)
  if (known) return known
  const format = new Intl.DateTimeFormat('en', { timeZone: zone, timeZoneName: 'longOffset' })
  const read: Clock = (time) => {
    const [, sign, hours = 0, minutes = 0] = /GMT([+-])(\d+):(\d+)/.exec(format.format(time)) ?? []
    return (Number(hours) * HOUR + Number(minutes) * MINUTE) * (sign === '-' ? -1 : 1)
  }
  const midnights = new Map<number, number>()
  const atMidnight = (day: number): number => {
    const offset = midnights.get(day) ?? read(day * DAY)
    midnights.set(day, offset)
    return offset
  }
  const clock: Clock = (time) => {
    const day = Math.floor(time / DAY)
    const offset = atMidnight(day)
    return offset === atMidnight(day + 1) ? offset : read(time)
  }
  clocks.set(zone, clock)
  return clock
}

/** What the clocks of the zone show at a time. */
export const shownAt = (time: number, zone: string): number => time + clockOf(zone)(time)

/**
 * The time at which the clocks of the zone show this: the first one where they show it twice, and where they leave it
 * out, as much later as they jump.
 */
export function timeOf(shown: number, zone: string): number {
  const clock = clockOf(zone)
  const [before, after] = [shown - clock(shown - DAY), shown - clock(shown + DAY)] as const
  return [before, after].find((time) => time + clock(time) === shown) ?? before
}

const startOf =
  (length: number, first = 0) =>
  (shown: number) =>
    shown - ((((shown - first) % length) + length) % length)
const MONDAY = Date.UTC(1970, 0, 5)

interface Span {
  /** What the clock shows as the span begins. */
  start(shown: number): number
  /** From its start so much leads into the next one, however long a day or month is. */
  next: number
}

const SPANS = {
  minute: { start: startOf(MINUTE), next: MINUTE },
  hour: { start: startOf(HOUR), next: HOUR },
  day: { start: startOf(DAY), next: 1.5 * DAY },
  week: { start: startOf(7 * DAY, MONDAY), next: 8 * DAY },
  month: { start: (shown) => startOf(DAY)(shown) - (new Date(shown).getUTCDate() - 1) * DAY, next: 32 * DAY },
  year: { start: (shown) => Date.UTC(new Date(shown).getUTCFullYear(), 0), next: 370 * DAY },
} satisfies Record<string, Span>

export type SpanName = keyof typeof SPANS

export const isSpan = (name: unknown): name is SpanName => typeof name === 'string' && Object.hasOwn(SPANS, name)

/** When the minute, day or month began in which the time lies. */
export function spanStart(time: number, span: SpanName, zone: string): number {
  const offset = clockOf(zone)(time)
  const shown = SPANS[span].start(time + offset)
  // An hour that clocks show twice is two hours.
  return span === 'minute' || span === 'hour' ? shown - offset : timeOf(shown, zone)
}

export const nextSpan = (start: number, span: SpanName, zone: string): number =>
  spanStart(start + SPANS[span].next, span, zone)
