// Round times below a chart, in the operator's own time zone, also on the days when the clocks change.

import { Format } from '#core/text/format'
import { timeDay, timeHour, timeMinute, type CountableTimeInterval } from 'd3-time'
import type { Plot } from './geometry'
import type { AxisLabel } from './use-plot'

/** All times are in milliseconds. */
export interface TimeAxis {
  from: number
  to: number
  /** The time at which each point or bar begins. */
  at: readonly number[]
  /** The time that a bar covers. */
  span: number
}

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const ROOM_PX = 84

/** Steps of so many minutes or hours, counted from midnight. */
const ofClock = (length: number, interval: CountableTimeInterval, counts: readonly number[]) =>
  counts.map((count) => ({
    length: count * length,
    between: (from: Date, to: Date) => interval.every(count)!.range(from, to),
  }))
/** Steps of so many days, counted from the first one shown. Days of the month would begin anew where it ends. */
const days = [1, 2, 4, 7, 14].map((count) => ({
  length: count * DAY,
  between: (from: Date, to: Date) => timeDay.range(from, to, count),
}))
const STEPS = [...ofClock(MINUTE, timeMinute, [1, 5, 10, 15, 30]), ...ofClock(HOUR, timeHour, [1, 3, 6, 12]), ...days]

/** Round times between two others. `most` limits their number. */
export function roundTimes(from: number, to: number, most: number): Date[] {
  const step = STEPS.find(({ length }) => (to - from) / length <= most) ?? STEPS.at(-1)!
  return step.between(new Date(from), new Date(to + 1))
}

/** The labels of a time axis. At midnight they show the date, and only there a line. */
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

/** The index of the place that comes nearest. */
export const nearest = (places: readonly number[], wanted: number): number =>
  places.reduce((best, place, i) => (Math.abs(place - wanted) < Math.abs(places[best]! - wanted) ? i : best), 0)
