import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import { h, type FunctionalComponent, type VNodeChild } from 'vue'
import { guidOf, valueAt, type Row } from '../../format/row'
import type { TableColumn } from '../types'
import type { CellTable } from './cell'
import { cellClass, drawingOf } from './kinds'

const log = new Logger('Advanced Table')

export interface TableCellProps {
  row: Row
  column: TableColumn
  /** Columns without room of their own, which are shown in this cell. */
  below?: readonly TableColumn[]
  table: CellTable
}

/** One cell, drawn by its page, by its kind, or as the plain value. */
export const TableCell: FunctionalComponent<TableCellProps> = (props) =>
  h('td', { class: cellClass(props.column) }, [contentOf(props), ...more(props)])
TableCell.props = ['row', 'column', 'below', 'table']

function more({ below = [], ...cell }: TableCellProps): VNodeChild[] {
  const entries = below
    .map((column) => ({ name: column.as || column.name, content: contentOf({ ...cell, column }) }))
    .filter(({ content }) => content !== null && content !== '')
    .map(({ name, content }) => h('div', [h('dt', name), h('dd', [content])]))
  return entries.length ? [h('dl', { class: 'row-more' }, entries)] : []
}

function contentOf({ row, column, table }: TableCellProps): VNodeChild {
  const value = valueAt(row, column.name)
  try {
    if (column.render) return h('span', { innerHTML: String(column.render(value, row, table.host)) })
    const draw = drawingOf(column.convert)
    return draw ? draw({ row, column, table, value, guid: guidOf(row) }) : plainText(value)
  } catch (error) {
    // One unexpected record must not take the whole list with it.
    log.error('Could not draw', column.name, 'due to', messageOf(error))
    return null
  }
}

function plainText(value: unknown): string {
  if (value === undefined || value === null) return ''
  return typeof value === 'object' ? JSON.stringify(value, null, 2) : String(value)
}
