import type { Row } from '../types'
import type { Sort } from './search-body'

/** The state in which the operator left a list. */
export interface LeftView {
  /** The order, when the operator chose it. */
  sort: Sort | null
  tags: readonly Row[]
  /** The number of rows that were loaded. */
  loaded: number
  place?: Place
  /** The guid of the row that was marked by keys. */
  marked?: string
}

/** A row, and how many pixels below the upper edge of the scrolling area it stands. */
export interface Place {
  key: string
  top: number
}

const views = new Map<string, LeftView>()

/** Keeps the view of a list for the browser's Back and Forward. Each entry of its history has its own. */
export function createLeftView(list: string) {
  const state = (history.state ?? {}) as { entry?: string }
  const entry = state.entry ?? crypto.randomUUID()
  if (!state.entry) history.replaceState({ ...state, entry }, '')
  const key = `${entry} ${list}`
  return {
    recall: () => views.get(key),
    keep: (view: LeftView): void => void views.set(key, view),
  }
}
