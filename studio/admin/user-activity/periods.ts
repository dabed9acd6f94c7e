import { Format } from '#core/text/format'
import dayjs, { type Dayjs } from 'dayjs'
import isoWeek from 'dayjs/plugin/isoWeek'

dayjs.extend(isoWeek)

/** A period in unix seconds, both ends included. */
export interface Period {
  start?: number
  end?: number
}

export const PRESETS = {
  today: 'Today',
  yesterday: 'Yesterday',
  thisWeek: 'This Week',
  lastWeek: 'Last Week',
  thisMonth: 'This Month',
  custom: 'Custom Range',
}
export type Preset = keyof typeof PRESETS

/** The last second of a day, counted from the next day: where clocks go back at midnight, 23:59:59 comes twice. */
const lastOf = (day: Dayjs): number => day.add(1, 'day').startOf('day').unix() - 1

const whole = (day: Dayjs, unit: 'day' | 'isoWeek' | 'month'): Required<Period> => ({
  start: day.startOf(unit as 'day').unix(),
  end: lastOf(day.endOf(unit as 'day')),
})

/** The period of a preset, by this machine's clock. The operator's own range begins with the period `chosen` before. */
export function periodOf(preset: Preset, chosen: Period = {}, now = dayjs()): Period {
  const periods: Record<Preset, () => Period> = {
    today: () => whole(now, 'day'),
    yesterday: () => whole(now.subtract(1, 'day'), 'day'),
    thisWeek: () => whole(now, 'isoWeek'),
    lastWeek: () => whole(now.subtract(1, 'week'), 'isoWeek'),
    thisMonth: () => whole(now, 'month'),
    custom: () => ({
      start: chosen.start ?? now.subtract(7, 'day').startOf('day').unix(),
      end: chosen.end ?? lastOf(now),
    }),
  }
  return periods[preset]()
}

/** The period of whole days between dates such as "2024-03-05". An empty date leaves that end open. */
export const periodBetween = (first: string, last: string): Period => ({
  start: first ? dayjs(first).startOf('day').unix() : undefined,
  end: last ? lastOf(dayjs(last)) : undefined,
})

export const dateText = (seconds?: number): string =>
  seconds === undefined ? '' : Format.dateCustom(seconds, 'YYYY-MM-DD')

/** The search conditions for the activities of a period. There are none while the period has an open end. */
export const clausesOf = ({ start, end }: Period): { range: object }[] =>
  start === undefined || end === undefined ? [] : [{ range: { first_activity_at: { gte: start, lte: end } } }]
