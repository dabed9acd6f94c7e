import { shallowReactive } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { isTakenBack } from '../../model/wire-rules'

/** Knows which blocks have unsaved work: anybody's, and the operator's own. */
export function createChangedActions({ blocks, username }: Pick<Foundation, 'blocks' | 'username'>) {
  const changedActions = shallowReactive(new Set<string>())
  const selfChangedActions = shallowReactive(new Set<string>())
  /** Blocks that the operator made and removed again. No list shows them, and the next save clears them away. */
  const takenBackActions = new Set<string>()
  const keep = (set: Set<string>, guid: string, isIn: boolean) => (isIn ? set.add(guid) : set.delete(guid))

  const dispose = blocks.onChange((changes) => {
    for (const { guid, after } of changes) {
      const isOwn = after?.modified_user === username()
      const isBack = after !== undefined && isTakenBack(after)
      keep(changedActions, guid, Boolean(after?.modified_user) && !isBack)
      keep(selfChangedActions, guid, isOwn && !isBack)
      keep(takenBackActions, guid, isOwn && isBack)
    }
  })

  return {
    changedActions: changedActions as ReadonlySet<string>,
    selfChangedActions: selfChangedActions as ReadonlySet<string>,
    takenBackActions: takenBackActions as ReadonlySet<string>,
    dispose,
  }
}

export type ChangedActions = Omit<ReturnType<typeof createChangedActions>, 'dispose'>
