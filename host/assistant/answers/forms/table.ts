/*
 * Builds a table from the rows of one result, with the columns that the call names. The columns
 * are checked first, so a bad one is refused before any row is read. Each cell is then converted
 * by the format of its column, and what does not fit is left empty and counted. Notes tell of rows
 * cut off and cells left empty; the plot stays empty, as the table is all there is to show.
 */
import type { ChartColumn } from '#libs/assistant/charts'
import { isObject } from '#libs/values'
import { groupName, intervalOf } from '../facts'
import { toMs } from '../moments'
import { checkKeys, checkPath, COLUMN_FORMATS, formatOf, rowsOf, topOf, valueAt } from '../reading'
import type { Builder } from '../types'
import { CELL_CHARS, LABEL_CHARS, labelOf, modelText, refuse } from '../words'

const MAX_COLUMNS = 8
const MAX_ROWS = 200

function columnOf(given: unknown, i: number): { field: string; column: ChartColumn } {
  if (!isObject(given) || typeof given.field !== 'string')
    return refuse(`Column ${i + 1} is { "field", "label", "format" }.`)
  checkKeys(given, ['field', 'label', 'format', 'currency'], 'a column')
  const { field, label, currency } = given
  // Called for its refusal alone; the path is kept as it was written.
  checkPath(field, 'columns.field')
  // A column without a format is text.
  const format = COLUMN_FORMATS.find((one) => one === (given.format ?? 'text'))
  if (!format) return refuse("A column's `format` is one of: text, date, time, number, currency, percent, duration.")
  const column: ChartColumn = {
    // A field's name, too, is the model's: an answer need not hold it.
    label: modelText(typeof label === 'string' && label.trim() ? label : field, `columns[${i}].label`, LABEL_CHARS),
    format,
    currency: format === 'currency' ? formatOf({ format, currency }).currency : null,
    align: format === 'text' ? 'start' : 'end',
  }
  return { field, column }
}

/**
 * The order matters: a time is converted before the test for numbers, or its seconds would pass
 * through unchanged. A number stays a number in a text column too, while the text "12" in a number
 * column gives null.
 */
function cellOf(value: unknown, format: ChartColumn['format']): string | number | null {
  if (format === 'date' || format === 'time') return toMs(value)
  if (typeof value === 'number') return value
  return format !== 'text' || value === undefined || value === null ? null : labelOf(value, CELL_CHARS)
}

export const table: Builder = (args, sources) => {
  if (sources.length > 1) refuse('A table shows one result.')
  const given = args.columns
  if (!Array.isArray(given) || !given.length || given.length > MAX_COLUMNS)
    return refuse(`\`columns\` is a list of 1 to ${MAX_COLUMNS} { "field", "label", "format" }.`)
  const columns = given.map(columnOf)
  const source = sources[0]!
  const all = rowsOf(source)
  const kept = all.slice(0, topOf(args, MAX_ROWS) ?? MAX_ROWS)
  // In a text column, the key of a time bucket is shown as the name of its span. With a date or
  // time format it stays a point in time.
  const hasSpans = intervalOf(source) !== null
  let missed = 0
  const rows = kept.map((row) =>
    columns.map(({ field, column }) => {
      const value = valueAt(row, field)
      const isSpan = hasSpans && field === 'key' && column.format === 'text'
      const cell = isSpan ? groupName(source, field, value) : cellOf(value, column.format)
      // Counts only what was there and could not be shown; a field that the row lacks is simply
      // empty.
      if (cell === null && value !== null && value !== undefined) missed++
      return cell
    }),
  )
  const notes = []
  if (kept.length < all.length) notes.push(`Showing the first ${kept.length} of ${all.length} rows.`)
  if (missed === 1) notes.push('1 cell was not a number and is left empty.')
  else if (missed) notes.push(`${missed} cells were not numbers and are left empty.`)
  return { plot: {}, table: { columns: columns.map(({ column }) => column), rows }, notes }
}
