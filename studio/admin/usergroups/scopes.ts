import { layArranged } from '#components/form/lay-over'
import { listOf, type Row } from '#components/format/row'
import { textOf } from '#libs/values'

export interface Group {
  name?: string
  scope: string[]
}

export const groupOf = ({ name, scope }: Row): Group => ({ name: textOf(name), scope: listOf(scope).map(textOf) })

/** The list with one more, or null when there is nothing to add. */
export function addTo(scopes: readonly string[], typed: string): string[] | null {
  const scope = typed.trim()
  return !scope || scopes.includes(scope) ? null : [...scopes, scope]
}

export const tidied = (scopes: readonly string[]): string[] => scopes.map((scope) => scope.trim()).filter(Boolean)

/** The whole group to save. `stored` is the group as it is by now: a scope that colleagues took away stays away. */
export function groupToSave(stored: Group, before: Group, changed: Partial<Group>): object {
  const { name = stored.name, scope } = changed
  return { name, scope: scope ? layArranged(stored.scope, before.scope, scope) : stored.scope }
}
