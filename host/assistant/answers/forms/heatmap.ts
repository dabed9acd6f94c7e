/*
 * Adds rows or hour buckets into a grid of seven weekdays by 24 hours. Each row gives a moment,
 * read as wall time in the result's zone, and an amount: a field that was asked for, the bucket's
 * count, or 1 for a plain row. The plot gets the full grid, while the table lists the cells above
 * zero.
 */
import { intervalOf, nounFor, zoneOf } from '../facts'
import { toMs, wallOf } from '../moments'
import { axisIfGiven, checkPath, formatOf, numberAt, rowsOf, textColumn, valueAt } from '../reading'
import { each } from '../steps'
import type { Builder } from '../types'
import { plain, refuse } from '../words'

const DAYS = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun']

/** A week of hours, each with what fell into it. */
export const heatmap: Builder = function* (args, sources) {
  if (sources.length > 1) refuse('A heatmap shows one result.')
  const { at } = args
  if (typeof at !== 'string') return refuse("A heatmap needs `at`, the field that holds each row's moment.")
  checkPath(at, 'at')
  const source = sources[0]!
  const rows = rowsOf(source)
  const areBuckets = args.value === undefined && rows.every((row) => typeof row.doc_count === 'number')
  const interval = intervalOf(source)
  // A bucket of a day or longer has one moment for everything in it, so its whole count would land
  // in a single hour.
  if (areBuckets && interval !== 'minute' && interval !== 'hour')
    refuse(
      `A heatmap of buckets needs a date_histogram by hour (or minute); these are ${interval === null ? 'not by time' : `per ${interval}`}. Query again with calendar_interval "hour".`,
    )
  const field = axisIfGiven(args.value, 'value', 'heatmap')?.field ?? (areBuckets ? 'doc_count' : null)

  const cells = DAYS.map(() => Array.from({ length: 24 }, () => 0))
  const zone = zoneOf(source.record)
  let binned = 0
  yield* each(rows, (row, i) => {
    const ms = toMs(valueAt(row, at))
    const value = field === null ? 1 : numberAt(row, field, 'value', i)
    // Rows without a moment or a value are passed over. `binned` counts the rest, so a grid of
    // real zeros is drawn and not refused.
    if (ms === null || value === null) return
    const wall = wallOf(ms, zone)
    // getUTCDay starts at Sunday = 0 and the grid at Monday: Sunday gives (0 + 6) % 7 = 6, Monday
    // 7 % 7 = 0. `wall` already carries the zone's shift, hence the UTC getters; local ones would
    // shift it again.
    cells[(wall.getUTCDay() + 6) % 7]![wall.getUTCHours()]! += value
    binned++
  })
  if (!binned) refuse('None of the rows has a moment at `at`, so there is nothing to bin.')

  const isCount = field === null || field === 'doc_count'
  const where = zone === null ? "this computer's time zone" : `${plain(zone, 40)} time`
  const what = field === 'doc_count' ? `, counting the ${nounFor(2, source.record)} in each bucket` : ''
  // Flattened row by row, so the table runs from Monday 00:00 to Sunday 23:00.
  const filled = cells.flatMap((hours, day) => hours.map((value, hour) => ({ day, hour, value })))
  return {
    plot: { cells, max: Math.max(...cells.flat()), days: DAYS, ...formatOf(args) },
    table: {
      columns: [
        textColumn('Day'),
        textColumn('Hour'),
        { label: isCount ? 'Count' : 'Value', format: 'number', align: 'end' },
      ],
      rows: filled
        .filter(({ value }) => value > 0)
        .map(({ day, hour, value }) => [DAYS[day]!, `${String(hour).padStart(2, '0')}:00`, value]),
    },
    notes: [`Binned by weekday and hour in ${where} by Kelm Studio${what}.`],
  }
}
