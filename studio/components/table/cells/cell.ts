import type { VNodeChild } from 'vue'
import type { Row } from '../../format/row'

/** What a cell kind reads of its column. */
export interface CellColumn {
  /** The dotted path of the value in the row, as `_meta.updated`. It also names the column. */
  name: string
  /** The header; without it the name. */
  as?: string
  /** Between the entries of an "array-join"; without it ", ". */
  separator?: string
  /** The words of a "boolean"; without them "yes" and "no". */
  booleanText?: { true?: string; false?: string }
}

/** What cells may ask of the table. What changes is a function, so that only the cells that read it are drawn again. */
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
