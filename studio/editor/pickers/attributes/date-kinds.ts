import dayjs from 'dayjs'
import isoWeek from 'dayjs/plugin/isoWeek'
import type { RootProps } from '@vuepic/vue-datepicker'

dayjs.extend(isoWeek)

const weekNumbers = { type: 'iso' } as const
const withTime = { enableTimePicker: true, enableSeconds: true, is24: true }
const withoutTime = { enableTimePicker: false }
const day: RootProps = { modelType: 'yyyy-MM-dd', timeConfig: withoutTime }

/** What can be chosen in the calendar, by the type of the block. Texts have the format that browsers use. */
const KINDS: Readonly<Record<string, RootProps>> = {
  component_input_date: { ...day, weekNumbers },
  'component_input_datetime-local': { modelType: 'yyyy-MM-dd HH:mm:ss', weekNumbers, timeConfig: withTime },
  component_input_month: { modelType: 'yyyy-MM', monthPicker: true },
  component_input_time: { modelType: 'HH:mm:ss', timePicker: true, timeConfig: withTime },
  component_input_week: { weekPicker: true, weekNumbers, timeConfig: withoutTime },
}
export const dateKind = (type: string): RootProps => KINDS[type] ?? day

/** A week as the calendar has it: its first and last day. */
export function weekDays(text: string): Date[] | null {
  const [, year, week] = /^(\d{4})-W(\d\d?)$/.exec(text) ?? []
  if (!year) return null
  // The fourth of January is always in the first week.
  const monday = dayjs(`${year}-01-04`)
    .startOf('isoWeek')
    .add(Number(week) - 1, 'week')
  return [monday.toDate(), monday.endOf('isoWeek').toDate()]
}

export function weekText([first]: readonly Date[]): string {
  const thursday = dayjs(first).startOf('isoWeek').add(3, 'day')
  return `${thursday.year()}-W${String(thursday.isoWeek()).padStart(2, '0')}`
}
