import type { Component } from 'vue'

/** One row of a list: a block, or whatever else uses the thing that the list is about. */
export interface Caller {
  /** Tells rows apart. */
  readonly key: string
  /** Asked when the row is drawn: names may come late. */
  look(): CallerLook
  /** Answers whether this window shows it now. */
  go(inNewWindow: boolean): boolean
}

export interface CallerLook {
  readonly icon: Component
  /** Three numbers, as the window's colours of blocks are. */
  readonly color?: string
  readonly name: string
  /** One quiet word beside the name. */
  readonly note?: string
  readonly text?: string
}

export interface CallerGroup {
  readonly key: string
  title(): string
  /** The one that this window shows. */
  readonly isHere?: boolean
  readonly callers: readonly Caller[]
}

interface Row {
  readonly key: string
  readonly group: CallerGroup
  /** None: the heading of the group. */
  readonly caller?: Caller
}

/** Headings and callers in one walk; a folded group has only its heading. */
export const rowsOf = (groups: readonly CallerGroup[], folded: ReadonlySet<string>): Row[] =>
  groups.flatMap((group) => [
    { key: `group ${group.key}`, group },
    ...(folded.has(group.key) ? [] : group.callers.map((caller) => ({ key: caller.key, group, caller }))),
  ])
