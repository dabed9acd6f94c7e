import type { VNodeChild } from 'vue'
import type { Row } from '../../format/row'

/** The fields of a column that its cell kind reads. */
export interface CellColumn {
  /** The dotted path of the value in the row, as `_meta.updated`. It also names the column. */
  name: string
  /** The header; without it the name. */
  as?: string
  /** The text between the entries of an "array-join"; without it ", ". */
  separator?: string
  /** The words of a "boolean"; without them "yes" and "no". */
  booleanText?: { true?: string; false?: string }
}

/** The table as cells see it. Values that change are functions, so that only cells that read them are drawn again. */
export interface CellTable {
  readonly host: string
  /** The text in the search box. */
  typed(): string
  isSelected(guid: string): boolean
  hasSelection(): boolean
  /** A secure setting's value, once it was asked for. */
  secureValue(guid: string): string | undefined
  rowActivityValues(row: Row): readonly number[]
  rowActivityLabel(row: Row): string

  selectResult(guid: string): void
  deleteResultRow(row: Row): void
  openModal(value: unknown, title?: string): void
  openResetModal(row: Row): void
  viewUsergroupUsers(row: Row): void
  restoreRemovedBlueprint(guid: string): void
  showSecureSettingValue(guid: string): void
  selectblueprintTag(tag: Row): void
}

export interface Cell {
  row: Row
  guid: string
  /** The row's value at the column's path. */
  value: unknown
  column: CellColumn
  table: CellTable
}

/** Every field that a kind reads may be absent or of another type. */
export type DrawCell = (cell: Cell) => VNodeChild
