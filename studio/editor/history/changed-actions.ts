import { shallowReactive } from 'vue'
import type { Foundation } from '../foundation'

/** Which blocks have unsaved work, anybody's and the operator's own. */
export function createChangedActions({ blocks, username }: Pick<Foundation, 'blocks' | 'username'>) {
  const changedActions = shallowReactive(new Set<string>())
  const selfChangedActions = shallowReactive(new Set<string>())
  const keep = (set: Set<string>, guid: string, isIn: boolean) => (isIn ? set.add(guid) : set.delete(guid))

  const dispose = blocks.onChange((changes) => {
    for (const { guid, after } of changes) {
      keep(changedActions, guid, Boolean(after?.modified_user))
      keep(selfChangedActions, guid, after?.modified_user === username())
    }
  })

  return {
    changedActions: changedActions as ReadonlySet<string>,
    selfChangedActions: selfChangedActions as ReadonlySet<string>,
    dispose,
  }
}

export type ChangedActions = Omit<ReturnType<typeof createChangedActions>, 'dispose'>
