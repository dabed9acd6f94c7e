import type { Component } from 'vue'

/** One row of a list: a block, or anything else that uses the thing which the list is about. */
export interface Caller {
  /** Tells rows apart. */
  readonly key: string
  /** Asked when the row is drawn, since names may come late. */
  look(): CallerLook
  /** Leads to the caller. Answers whether this window shows it now. */
  go(inNewWindow: boolean): boolean
}

export interface CallerLook {
  readonly icon: Component
  /** Three numbers for red, green and blue, as in the window's colours of blocks. */
  readonly color?: string
  readonly name: string
  /** A short quiet text beside the name. */
  readonly note?: string
  readonly text?: string
}

export interface CallerGroup {
  readonly key: string
  title(): string
  /** Whether this window shows the blueprint of the group. */
  readonly isHere?: boolean
  readonly callers: readonly Caller[]
}

interface Row {
  readonly key: string
  readonly group: CallerGroup
  /** Missing in the row that is the group's heading. */
  readonly caller?: Caller
}

/** Headings and callers as one list of rows. A folded group has only its heading. */
export const rowsOf = (groups: readonly CallerGroup[], folded: ReadonlySet<string>): Row[] =>
  groups.flatMap((group) => [
    { key: `group ${group.key}`, group },
    ...(folded.has(group.key) ? [] : group.callers.map((caller) => ({ key: caller.key, group, caller }))),
  ])
