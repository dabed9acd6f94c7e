import { isObject, textOf } from '#libs/values'
import { Plug, Plus, Search } from '@lucide/vue'
import type { Pick } from '../choice/pick'

export interface Outlet {
  readonly name: string
  /** Titles of the block types that use the outlet. */
  readonly types: readonly string[]
  /** How often blocks name the outlet. One that is saved and has a draft counts twice. */
  readonly count: number
}

const namesIn = ({ outlet, sub_outlets }: Record<string, unknown>): string[] =>
  [outlet, ...(Array.isArray(sub_outlets) ? sub_outlets : [])].map(textOf).filter(Boolean)

/** The outlets of all these blocks. `own` is that of the asking block, and comes first. */
export function outletsOf(rows: readonly unknown[], titleOf: (type: string) => string, own = ''): readonly Outlet[] {
  const outlets = new Map<string, Outlet>()
  for (const row of rows.filter(isObject)) {
    const title = titleOf(textOf(row.type))
    for (const name of [row, row.unsaved].filter(isObject).flatMap(namesIn)) {
      const { types = [], count = 0 } = outlets.get(name) ?? {}
      outlets.set(name, { name, types: [...new Set([...types, title])], count: count + 1 })
    }
  }
  const all = [...outlets.values()]
  const isOwn = ({ name }: Outlet) => Number(name === own)
  return own ? all.sort((one, other) => isOwn(other) - isOwn(one) || (one.name < other.name ? -1 : 1)) : all
}

interface OutletContext {
  readonly current?: string
  readonly color?: string
  /** Whether the outlets of all blueprints are shown, not only those of this one. */
  readonly showsAll: boolean
}

interface OutletSteps {
  choose(name: string): unknown
  create(name: string): unknown
  showAll(): unknown
}

export function outletPicks(
  found: readonly Outlet[],
  text: string,
  { current, color, showsAll }: OutletContext,
  { choose, create, showAll }: OutletSteps,
): Pick[] {
  if (found.length)
    return found.map(({ name, types, count }) => ({
      key: name,
      icon: Plug,
      color,
      name,
      choose: () => choose(name),
      text: `Used ${count === 1 ? 'one time' : `${count} times`} by ${types.join(', ')}`,
      // Choosing the current outlet again removes it.
      ...(name === current && { isChosen: true, verb: 'clear' }),
    }))
  if (!text) return []
  const offer: Pick = {
    key: 'new',
    kind: 'offer',
    icon: Plus,
    name: text,
    choose: () => create(text),
    text: 'Creating a new outlet with this unique name, just hit enter!',
  }
  const others: Pick = {
    key: 'all',
    kind: 'more',
    icon: Search,
    name: `Search through all Blueprints for ${text}`,
    choose: showAll,
    text: `Search through all Blueprints for the outlet ${text}`,
  }
  return showsAll ? [offer] : [offer, others]
}
