import type { Markup } from '#core/text/html'
import type { Component } from 'vue'
import type { Row } from '../format/row'
import type { SearchClause } from '../search/compile'
import type { SearchConfig } from '../search/query'
import type { CellColumn } from './cells/cell'
import type { CellKind } from './cells/kinds'

export type { Row } from '../format/row'

export interface TableColumn extends CellColumn {
  /** The width, as "30%" or "110px". */
  width?: string
  /** The kind of its cells; without one they show the value as text. */
  convert?: CellKind
  /** The page's own drawing, made with `html`. An element with `data-filter-field` filters the list when clicked. */
  render?(value: unknown, row: Row, host: string): Markup
  /** The field's type for the search; see `SearchField`. */
  type?: string
  /** false: the operator cannot filter on it. */
  searchable?: boolean
  defaultHidden?: boolean
  alwaysVisible?: boolean
}

/** All that a list page says about its list. */
export interface TableProps {
  /** The cluster's path of the search, as "users/search". */
  api: string
  apiMethod?: string
  columns: readonly TableColumn[]
  /** A path with its direction, as "name.keyword:asc"; without one the newest records come first. */
  defaultSort?: string
  /** Given with any value, the whole bar above the list is left out. */
  hideSearchbar?: unknown
  includeRemoved?: boolean
  /** Opens a dialog of the page; some cell kinds ask for it. */
  modal?: (value: unknown, title?: string) => void
  /** Conditions that every record has to match besides the search. The list searches again when they change. */
  must?: SearchClause | readonly SearchClause[]
  /** The path before the guid when a record is deleted, as "users/". Without it nothing can be deleted. */
  removeApi?: string
  /** Deletes a row that stands for more than its one record. */
  remove?: (row: Row) => Promise<unknown>
  /** The name by which the operator knows a row, if it isn't the text of its first column. */
  nameOf?: (row: Row) => string
  /** A warning before a row is deleted, for when more goes than it shows. */
  removeNote?: string
  /** The fields in which free words are searched, as "title^5" for a field that weighs five times. */
  searchFields?: readonly string[]
  searchShould?: (freeText: string) => readonly SearchClause[]
  /** Lets the operator select rows and delete them together. */
  select?: boolean
  sortablecolumns?: readonly (string | TableColumn)[]
  /** For the window's title. */
  title?: string
  mapData?: (row: Row) => Row
  /** Gets all rows loaded so far, and gives the rows to show. */
  transformResults?: (rows: readonly Row[]) => readonly Row[]
  /** The fields that can be filtered on; without it they are made from the columns. */
  searchConfig?: SearchConfig
  searchPlaceholder?: string
  contextmenu?: (row: Row, helpers: RowMenuHelpers) => readonly ContextMenuItem[] | null | undefined
  /** Keeps the preferences of several lists of one resource apart; such a list leaves the window's address alone. */
  tableKey?: string
  /** Milliseconds. */
  pollInterval?: number
  /** Shows the requests to each blueprint in the last 48 hours. */
  activitySparklines?: boolean
}

/** Actions for the menu of a row. Each of them closes the menu. */
export interface RowMenuHelpers {
  viewJson(): void
  copyGuid(): void
  addToken(field: string, value: unknown): void
  close(): void
}

export interface ContextMenuItem {
  label: string
  /** A component, or the class of an icon such as "fa-trash". */
  icon?: string | Component
  action?: () => void
  submenu?: readonly ContextMenuItem[]
  /** Shown in red, since what it does can't be undone. */
  danger?: boolean
}

export const CHECKBOX_COLUMN = 'checkbox'
export const DELETE_COLUMN = 'delete'

/** Is the column added by the table itself, and not by the page? */
export const isOwnColumn = (name: string): boolean => name === CHECKBOX_COLUMN || name === DELETE_COLUMN
