import type { Component } from 'vue'

/** One row of a popup in which something is chosen for a block. */
export interface Pick {
  /** Tells rows apart. */
  readonly key: string
  readonly icon: Component
  /** Of its kind: three numbers. */
  readonly color?: string
  /** The searched words are marked in it. */
  readonly name: string
  /** One quiet word beside the name. */
  readonly note?: string
  readonly text?: string
  /** What it takes or gives, as small dots with a name. */
  readonly pins?: readonly PickPin[]
  /** The blocks that choosing it makes as well. */
  readonly blocks?: readonly PickPin[]
  /** The block holds it. */
  readonly isChosen?: boolean
  /** Allowed, but rarely meant. */
  readonly isDoubtful?: boolean
  /** `offer` makes something new, `held` is what the block has, `more` leads to other rows. None counts as a result. */
  readonly kind?: 'offer' | 'held' | 'more'
  /** Rows of another part stand below a line, under its heading if it isn't empty. */
  readonly part?: string
  readonly actions?: readonly PickAction[]
  /** What Enter does with it, beside its key: "select", or "create" for an offer, if nothing else is said. */
  readonly verb?: string
  /** Enter takes this row and no other one. */
  readonly takesEnter?: boolean
  /**
   * While it is on its way other rows wait for their turn. What it throws is shown under the search field. `since` was
   * typed after Enter, while the search still went on.
   */
  choose(since?: string): unknown
  /** What a press on the row does, where that is something else than Enter. */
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
  /** Do the same to the marked row, as in "Alt+ArrowDown". */
  readonly keys?: string
  /** Asked first, in place of the row. */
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

/** Neighbours of one part together, with the places that they have among all rows. */
export function partsOf(picks: readonly Pick[]) {
  const parts: { part?: string; rows: { pick: Pick; index: number }[] }[] = []
  for (const [index, pick] of picks.entries()) {
    if (!index || picks[index - 1]!.part !== pick.part) parts.push({ part: pick.part, rows: [] })
    parts.at(-1)!.rows.push({ pick, index })
  }
  return parts
}
