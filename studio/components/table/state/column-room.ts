import { roomWidth } from '#core/window/room'
import type { CellKind } from '../cells/kinds'
import { CHECKBOX_COLUMN, isOwnColumn, type TableColumn, type TableProps } from '../types'

/** The room for which pages give widths. With less, or with larger text, columns would be too narrow to read. */
const USUAL_WIDTH = 1280
export const isNarrow = () => roomWidth() < USUAL_WIDTH

const TEXT = 140
/** An e-mail address can go on in a second line, but only behind its "@". */
const EMAIL = 168
const MAIN = 200
/** Beside the text of the main column. */
const SPARKLINE = 100
/** The pixels in which the cells of a kind can be read, if they need another width than a text. */
const LEAST: Partial<Record<CellKind, number>> = {
  'apihistory-code': 72,
  'apihistory-duration': 84,
  'apihistory-method': 88,
  approx: 88,
  'audited-request-method': 88,
  'authentication-groups-seconds': 100,
  'blueprint-active': 100,
  boolean: 96,
  'country-flag': 56,
  date: 134,
  datetime: 142,
  'field-type': 100,
  'queue-executed-at': 172,
  'queue-running-since': 250,
  'queue-status': 128,
  'queue-took': 172,
  'templates-type': 108,
  'translations-count': 204,
}
/** The pixels for buttons. They stay in the row, however little room there is. */
const BUTTONS: Partial<Record<CellKind, number>> = {
  'apihistory-details': 64,
  'authentication-groups-edit': 64,
  'blueprint-fields': 64,
  'blueprint-restore': 64,
  'blueprint-storages': 64,
  'remove-item': 68,
  select: 40,
  'setting-edit': 64,
  'setting-revisions': 64,
  'templates-edit-settings': 124,
  'templates-revisions': 64,
  'translations-edit': 64,
  'usergroups-edit': 64,
  'usergroups-user-count': 64,
  'users-actions': 92,
  'users-scopes': 76,
}
/** Percent */
const USUAL_WEIGHT = 20
/** The width that the page gives in pixels, which holds in every window; 0 for any other column. */
const pixelsOf = ({ convert, width = '' }: TableColumn) =>
  width.endsWith('px') && !BUTTONS[convert!] ? Number.parseFloat(width) : 0
const isText = (column: TableColumn) =>
  !isOwnColumn(column.name) && !BUTTONS[column.convert!] && !LEAST[column.convert!] && !pixelsOf(column)
const HEADING = { letter: 7, padding: 24, sortMark: 18 }

export interface ColumnRoom {
  inRow: readonly TableColumn[]
  /** Columns that are shown below the text of the row's main column. */
  below: readonly TableColumn[]
  /** Pixels of each column in the row; the main one takes the rest. Undefined where the page's own widths hold. */
  widths?: ReadonlyMap<TableColumn, number>
  main?: TableColumn
}

/** Divides columns by the room for them, in pixels. Without a number all stand in the row, as wide as the page says. */
export function roomFor(
  columns: readonly TableColumn[],
  {
    defaultSort = '',
    sortablecolumns = [],
    activitySparklines = false,
  }: Pick<TableProps, 'defaultSort' | 'sortablecolumns' | 'activitySparklines'>,
  pixels: number | undefined,
): ColumnRoom {
  if (pixels === undefined) return { inRow: columns, below: [] }
  const sortable = new Set(sortablecolumns.map((one) => (typeof one === 'string' ? one : one.name)))

  function least(column: TableColumn): number {
    const { name, as = name, convert, type } = column
    if (name === CHECKBOX_COLUMN) return BUTTONS.select!
    if (pixelsOf(column)) return pixelsOf(column)
    const text = convert === 'users-email' ? EMAIL : TEXT
    const cells = BUTTONS[convert!] ?? LEAST[convert!] ?? (type === 'number' ? 84 : text)
    const mark = sortable.has(name) ? HEADING.sortMark : 0
    return Math.max(cells, Math.ceil(as.length * HEADING.letter) + HEADING.padding + mark)
  }
  const main = columns.find(isText)
  const mainWidth = activitySparklines ? MAIN + SPARKLINE : MAIN
  const widths = new Map(columns.map((column) => [column, column === main ? mainWidth : least(column)]))
  const [sortedBy] = defaultSort.replace('.keyword', '').split(':')
  const stays = (column: TableColumn) =>
    column === main || isOwnColumn(column.name) || column.alwaysVisible || BUTTONS[column.convert!]
  const isSorted = ({ name }: TableColumn) => Number(name === sortedBy)
  // The last one first, and after all others the one that the list is sorted by.
  const leaving = columns.filter((column) => !stays(column)).toReversed()
  leaving.sort((one, other) => isSorted(one) - isSorted(other))

  const below = new Set<TableColumn>()
  let needed = [...widths.values()].reduce((sum, width) => sum + width, 0)
  for (const column of leaving) {
    if (needed <= pixels) break
    below.add(column)
    needed -= widths.get(column)!
  }
  const inRow = columns.filter((column) => !below.has(column))
  // Texts share what is left, as the page has weighed them: an address beside a short name is not cut.
  const texts = inRow.filter(isText)
  const weightOf = ({ width = '' }: TableColumn) => (width.endsWith('%') ? Number.parseFloat(width) : USUAL_WEIGHT)
  const share = Math.max(0, pixels - needed) / texts.reduce((sum, column) => sum + weightOf(column), 0)
  for (const column of texts) widths.set(column, widths.get(column)! + share * weightOf(column))
  return { inRow, below: columns.filter((column) => below.has(column)), widths, main }
}
