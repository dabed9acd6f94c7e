import type { Component } from 'vue'

/** One row of a popup in which something is chosen for a block. */
export interface Pick {
  /** Tells rows apart. */
  readonly key: string
  readonly icon: Component
  /** The colour of its kind: three numbers for red, green and blue. */
  readonly color?: string
  /** The name, in which the searched words are marked. */
  readonly name: string
  /** A short quiet text beside the name. */
  readonly note?: string
  readonly text?: string
  /** Values that the choice takes or gives, as small dots with a name. */
  readonly pins?: readonly PickPin[]
  /** Further blocks that are made when the row is chosen. */
  readonly blocks?: readonly PickPin[]
  /** Whether the block has this choice now. */
  readonly isChosen?: boolean
  /** Whether the choice is allowed but rarely meant. */
  readonly isDoubtful?: boolean
  /** `offer` makes something new, `held` is what the block has, `more` leads to other rows. None counts as a result. */
  readonly kind?: 'offer' | 'held' | 'more'
  /** The part of the list in which the row stands: below a line, and below this heading if it isn't empty. */
  readonly part?: string
  readonly actions?: readonly PickAction[]
  /** What Enter does with the row, shown beside the key. "select" by default, "create" for an offer. */
  readonly verb?: string
  /** Whether Enter takes this row and no other one. */
  readonly takesEnter?: boolean
  /**
   * Chooses the row. Meanwhile other rows wait for their turn, and an error is shown under the search field. `since` is
   * the text that was typed after Enter, while the search still went on.
   */
  choose(since?: string): unknown
  /** What a press on the row does, if not the same as Enter. */
  press?(): unknown
}

export interface PickPin {
  readonly name: string
  readonly color?: string
  readonly isOptional?: boolean
}

/** A button at the end of a row. */
export interface PickAction {
  readonly icon: Component
  readonly label: string
  /** Keys that press the button of the marked row, as in "Alt+ArrowDown". */
  readonly keys?: string
  /** A question that is asked first, in place of the row. */
  readonly question?: { readonly text: string; readonly yes: string; readonly no?: string }
  act(): unknown
}

/** Which row Enter takes in the search field: the first result, the offer before all results, or none. */
export type EnterTakes = 'result' | 'offer' | 'nothing'

export function rowForEnter(picks: readonly Pick[], takes: EnterTakes): number {
  const named = picks.findIndex(({ takesEnter }) => takesEnter)
  if (takes === 'nothing' || named >= 0) return named
  const [result, offer] = [undefined, 'offer'].map((kind) => picks.findIndex((pick) => pick.kind === kind)) as [
    number,
    number,
  ]
  const [wanted, other] = takes === 'offer' ? [offer, result] : [result, offer]
  return wanted < 0 ? other : wanted
}

export const keysOf = ({ altKey, shiftKey, key }: KeyboardEvent): string =>
  `${altKey ? 'Alt+' : ''}${shiftKey ? 'Shift+' : ''}${key}`

/** The rows in their parts, each with its index among all rows. */
export function partsOf(picks: readonly Pick[]) {
  const parts: { part?: string; rows: { pick: Pick; index: number }[] }[] = []
  for (const [index, pick] of picks.entries()) {
    if (!index || picks[index - 1]!.part !== pick.part) parts.push({ part: pick.part, rows: [] })
    parts.at(-1)!.rows.push({ pick, index })
  }
  return parts
}
