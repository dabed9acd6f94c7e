import type { Notice } from '#core/notices/notify'
import { CHANGED_SINCE } from '../drafts/awaited-news'
import type { Drafts } from '../drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { isWorkOn } from '../journal/fields'
import type { Journal, RevisionTransaction } from '../journal/journal'
import { reversed, takeBack } from '../journal/take-back'
import type { ActionRecord } from '../../model/records'
import { wiredGuids, withoutWiresTo } from '../../model/wires'

type UndoOptions = Pick<Foundation, 'blocks' | 'mayEdit' | 'notify' | 'state' | 'username'> & {
  journal: Pick<Journal, 'next' | 'move'>
  drafts: Pick<Drafts, 'authorOf' | 'othersIn' | 'undoAdding' | 'updateActions'>
}

const REMOVAL_SAVED: Notice = { text: 'The removal is saved by now, and stays.', tone: 'yellow' }

/** Undoes and redoes steps. Both are edits like any other. */
export function createUndo({ blocks, mayEdit, notify, state, username, journal, drafts }: UndoOptions) {
  const hasOthers = (guid: string): boolean => drafts.othersIn([guid]).size > 0
  /** Whether others have worked on a block since the step was undone. What they did before that is no reason against a redo. */
  function hasNewWork({ operations }: RevisionTransaction) {
    const stood = new Map(operations.map((operation) => [operation.actionGuid, operation.stood]))
    return (guid: string): boolean => {
      const [before, now] = [stood.get(guid), blocks.records.get(guid)]
      // Their window may only have signed its draft again.
      const isAsBefore = before && now && !isWorkOn(before, now)
      const author = drafts.authorOf(guid)
      // A reset is nobody's work. Who has saved a block before the page was loaded is not known.
      return !isAsBefore && author !== null && author !== username()
    }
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

  function reasonOf({ operations }: RevisionTransaction): Notice {
    const isSaved = operations.some(({ actionGuid, stood }) => stood && !blocks.records.has(actionGuid))
    return isSaved ? REMOVAL_SAVED : CHANGED_SINCE
  }

  /** Takes the next step. A step of which nothing is left is skipped, but the one behind it needs another press. */
  function apply(direction: 'undo' | 'redo'): void {
    if (direction === 'undo' && drafts.undoAdding()) return
    let step = journal.next(direction)
    if (!step || !mayEdit()) return
    /** Why something of the last step stays. */
    let reason: Notice | undefined
    while (step) {
      const { blocks: taken, stale } =
        direction === 'undo'
          ? takeBack(step.operations, blocks.records, hasOthers)
          : takeBack(step.operations.map(reversed), blocks.records, hasNewWork(step))
      if (stale.size && isBehind()) return notify({ text: 'This waits for the newest blocks.', tone: 'yellow' })
      const changed = withoutLooseWires(taken)
      if (changed.length && reason) break
      const options = { description: step.description, skipUndo: true, isUndo: direction === 'undo' }
      if (changed.length && !drafts.updateActions(changed, options)) return
      journal.move(direction)
      reason = stale.size ? reasonOf(step) : undefined
      step = changed.length ? undefined : journal.next(direction)
    }
    if (reason) notify(reason)
  }

  return { undoRecent: () => apply('undo'), redoRecent: () => apply('redo') }
}

export type Undo = ReturnType<typeof createUndo>
