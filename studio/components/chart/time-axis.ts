// Round times below a chart, in the operator's own time zone, also on the days when the clocks change.

import { Format } from '#core/text/format'
import { timeDay, timeHour, timeMinute, type CountableTimeInterval } from 'd3-time'
import type { Plot } from './geometry'
import type { AxisLabel } from './use-plot'

/** All times are in milliseconds. */
export interface TimeAxis {
  from: number
  to: number
  /** When each point or bar begins. */
  at: readonly number[]
  /** How long a bar speaks of. */
  span: number
}

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const ROOM_PX = 84

/** Every so many minutes or hours of the clock, beginning at midnight. */
const ofClock = (length: number, interval: CountableTimeInterval, counts: readonly number[]) =>
  counts.map((count) => ({
    length: count * length,
    between: (from: Date, to: Date) => interval.every(count)!.range(from, to),
  }))
/** Days are counted from the first one: those of the month begin anew where it ends. */
const days = [1, 2, 4, 7, 14].map((count) => ({
  length: count * DAY,
  between: (from: Date, to: Date) => timeDay.range(from, to, count),
}))
const STEPS = [...ofClock(MINUTE, timeMinute, [1, 5, 10, 15, 30]), ...ofClock(HOUR, timeHour, [1, 3, 6, 12]), ...days]

/** Round times that have room beside each other. */
export function roundTimes(from: number, to: number, most: number): Date[] {
  const step = STEPS.find(({ length }) => (to - from) / length <= most) ?? STEPS.at(-1)!
  return step.between(new Date(from), new Date(to + 1))
}

/** Midnight shows the date, and has the only lines. */
export function timeLabels({ from, to }: TimeAxis, { left, right }: Plot): AxisLabel[] {
  return roundTimes(from, to, (right - left) / ROOM_PX).map((time) => {
    const isMidnight = timeDay.floor(time).getTime() === time.getTime()
    return {
      x: left + ((time.getTime() - from) / (to - from)) * (right - left),
      text: Format.dateCustom(time.getTime() / 1000, isMidnight ? 'D MMM' : 'HH:mm'),
      anchor: 'middle',
      hasLine: isMidnight,
    }
  })
}

/** The place in the list that comes nearest. */
export const nearest = (places: readonly number[], wanted: number): number =>
  places.reduce((best, place, i) => (Math.abs(place - wanted) < Math.abs(places[best]! - wanted) ? i : best), 0)
