import { CHANGED_SINCE } from '../drafts/awaited-news'
import type { Drafts } from '../drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { isWorkOn } from '../journal/fields'
import type { Journal } from '../journal/journal'
import { reversed, takeBack } from '../journal/take-back'
import type { ActionRecord } from '../../model/records'
import { wiredGuids, withoutWiresTo } from '../../model/wires'

type UndoOptions = Pick<Foundation, 'blocks' | 'mayEdit' | 'notify' | 'state' | 'username'> & {
  journal: Pick<Journal, 'next' | 'move'>
  drafts: Pick<Drafts, 'authorOf' | 'othersIn' | 'undoAdding' | 'updateActions'>
}

/** Undoes and redoes steps. Both are edits like any other. */
export function createUndo({ blocks, mayEdit, notify, state, username, journal, drafts }: UndoOptions) {
  /** Each block as the last undo or redo has left it. */
  const left = new Map<string, ActionRecord>()

  /** Whether others have worked on the block. What they did before an undo is no reason against a redo. */
  const isShared = {
    undo: (guid: string) => drafts.othersIn([guid]).size > 0,
    redo(guid: string) {
      const [before, now] = [left.get(guid), blocks.records.get(guid)]
      // Their window may only have signed its draft again.
      const isAsLeft = before && now && !isWorkOn(before, now)
      return !isAsLeft && (drafts.authorOf(guid) ?? username()) !== username()
    },
  }

  /** Whether the newest blocks are still awaited. A step's changes may seem to be gone only because of that. */
  const isBehind = (): boolean => state.isLoading || state.servingFromCache || state.loadError !== ''

  /** Removes the wires of blocks that go, including those that were made since the step. */
  function withoutLooseWires(changed: readonly ActionRecord[]): readonly ActionRecord[] {
    const isGoing = ({ _meta, is_removed }: ActionRecord) => is_removed && !blocks.records.get(_meta.guid)?.is_removed
    const gone = new Set(changed.filter(isGoing).map(({ _meta }) => _meta.guid))
    const next = new Map(changed.map((block) => [block._meta.guid, block]))
    for (const [guid, block] of gone.size ? blocks.records : []) {
      const now = next.get(guid) ?? block
      const wired = wiredGuids(now)
      if (gone.has(guid)) next.set(guid, withoutWiresTo(new Set(wired), now))
      else if (wired.some((other) => gone.has(other))) next.set(guid, withoutWiresTo(gone, now))
    }
    return [...next.values()]
  }

  /** Takes the next step. A step of which nothing is left is skipped, but the one behind it needs another press. */
  function apply(direction: 'undo' | 'redo'): void {
    if (direction === 'undo' && drafts.undoAdding()) return
    let step = journal.next(direction)
    if (!step || !mayEdit()) return
    let isStale = false
    while (step) {
      const operations = direction === 'undo' ? step.operations : step.operations.map(reversed)
      const { blocks: taken, stale } = takeBack(operations, blocks.records, isShared[direction])
      if (stale.size && isBehind()) return notify({ text: 'This waits for the newest blocks.', tone: 'yellow' })
      const changed = withoutLooseWires(taken)
      if (changed.length && isStale) break
      const options = { description: step.description, skipUndo: true, isUndo: direction === 'undo' }
      if (changed.length && !drafts.updateActions(changed, options)) return
      for (const { _meta } of changed) left.set(_meta.guid, blocks.records.get(_meta.guid)!)
      journal.move(direction)
      isStale = stale.size > 0
      step = changed.length ? undefined : journal.next(direction)
    }
    if (isStale) notify(CHANGED_SINCE)
  }

  return { undoRecent: () => apply('undo'), redoRecent: () => apply('redo') }
}

export type Undo = ReturnType<typeof createUndo>
