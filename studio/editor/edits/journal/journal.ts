import { shallowReactive } from 'vue'
import { createListeners } from '../../ground/listeners'
import type { ActionRecord } from '../../model/records'
import { describeOperations } from './descriptions'
import { diffFields, isSameValue, type FieldChange } from './fields'
import { rebased, type Rebase } from './rebased'
import { createSavePoint } from './save-point'

export type EditKind = 'create' | 'delete' | 'update' | 'move' | 'connect'

/** An action of the operator that the page carries out bit by bit. All edits with one `Step` are undone together. */
export interface Step {
  readonly description: string
}

/** One thing that the operator did, whatever number of blocks it changed. */
export interface Edit {
  readonly kind: EditKind
  /** Shown beside undo. By default it tells which fields were changed. */
  readonly description?: string
  /** The step to which the edit belongs, instead of one of its own. */
  readonly step?: Step
  /** The changed blocks. A change may have another `kind` than the edit. */
  readonly changes: readonly { readonly before: ActionRecord; readonly after: ActionRecord; readonly kind?: EditKind }[]
}

export interface RevisionOperation {
  readonly type: EditKind
  readonly actionGuid: string
  readonly changes: readonly FieldChange[]
  /** Names of colleagues who had worked on the block too since it was last saved. */
  readonly others?: readonly string[]
  /** A new block as it was made. Later differences that are no step here are others' work. */
  readonly made?: ActionRecord
  /** A removed block as it stood before. */
  readonly stood?: ActionRecord
}

/** One step to undo. */
export interface RevisionTransaction {
  readonly id: string
  /** Unix time in milliseconds. */
  readonly timestamp: number
  readonly description: string
  readonly operations: readonly RevisionOperation[]
}

export interface JournalContent {
  /** Steps, the oldest first. */
  readonly transactions: readonly RevisionTransaction[]
  /** The index of the step that undo takes next. Those after it can be redone. */
  readonly currentIndex: number
}

const LIMIT = 100
const EMPTY: JournalContent = { transactions: [], currentIndex: -1 }

/** Records what the operator did, and knows what of it is saved. It changes no block: `history/undo.ts` does that. */
export function createJournal() {
  let content = EMPTY
  /** For steps with several edits: the transaction as it was last recorded. */
  const begun = new WeakMap<Step, RevisionTransaction>()
  const changed = createListeners<[]>()
  const savePoint = createSavePoint()
  const revisionState = shallowReactive({
    canUndo: false,
    canRedo: false,
    undoDescription: null as string | null,
    redoDescription: null as string | null,
  })

  function become(next: JournalContent): void {
    content = next
    const [undo, redo] = [0, 1].map((ahead) => next.transactions[next.currentIndex + ahead])
    Object.assign(revisionState, {
      canUndo: Boolean(undo),
      canRedo: Boolean(redo),
      undoDescription: undo?.description ?? null,
      redoDescription: redo?.description ?? null,
    })
    changed.tell()
  }

  /** The steps that weren't undone. The others are lost once something new is done. */
  const inForce = ({ transactions, currentIndex }: JournalContent) => transactions.slice(0, currentIndex + 1)

  function becomeNewest(transactions: readonly RevisionTransaction[], currentIndex: number): void {
    const dropped = Math.max(0, transactions.length - LIMIT)
    become({ transactions: transactions.slice(dropped), currentIndex: currentIndex - dropped })
  }

  return {
    revisionState: revisionState as Readonly<typeof revisionState>,
    savePoint,
    isAsSaved: savePoint.isAsSaved,

    record({ kind, description, changes, step: whole }: Edit): void {
      const operations = changes
        .map(({ before, after, kind: type = kind }) => ({
          type,
          actionGuid: after._meta.guid,
          changes: diffFields(before, after),
          ...(type === 'create' && { made: after }),
          ...(after.is_removed && !before.is_removed && { stood: before }),
        }))
        .filter((operation) => operation.changes.length)
      if (!operations.length) return
      const steps = inForce(content)
      const id = crypto.randomUUID()
      const earlier = whole && begun.get(whole)
      const at = earlier ? steps.indexOf(earlier) : -1
      const step =
        earlier && at >= 0
          ? { ...earlier, id, operations: joinOperations(earlier.operations, operations) }
          : {
              id,
              // Each timestamp is later than the one before, since the database sorts steps by it.
              timestamp: Math.max(Date.now(), (steps.at(-1)?.timestamp ?? 0) + 1),
              description: whole?.description ?? description ?? describeOperations(operations),
              operations,
            }
      if (whole) begun.set(whole, step)
      if (at >= 0) becomeNewest(steps.with(at, step), steps.length - 1)
      else becomeNewest([...steps, step], steps.length)
    },

    /** The next step to undo or redo. */
    next: (direction: 'undo' | 'redo'): RevisionTransaction | undefined =>
      content.transactions[direction === 'undo' ? content.currentIndex : content.currentIndex + 1],

    /** Notes that this step was undone or redone. */
    move(direction: 'undo' | 'redo'): void {
      become({ ...content, currentIndex: content.currentIndex + (direction === 'undo' ? -1 : 1) })
    },

    /** Others have written a block while edits of it were pending: these stand on what is there since. */
    rebase(change: Rebase): void {
      if (!diffFields(change.base, change.theirs).length) return
      const transactions = content.transactions.map((step) => {
        const at = step.operations.findIndex(({ actionGuid }) => actionGuid === change.theirs._meta.guid)
        const earlier = step.operations[at]
        const operation = earlier && rebased(earlier, change)
        if (!operation || isSameValue(operation, earlier)) return step
        return { ...step, id: crypto.randomUUID(), operations: step.operations.with(at, operation) }
      })
      become({ ...content, transactions })
    },

    clear: (): void => become(EMPTY),

    /** Puts steps from before the page was loaded in front of those of this page. */
    restore(earlier: JournalContent): void {
      if (!content.transactions.length) return become(earlier)
      const known = new Set(content.transactions.map(({ id }) => id))
      const before = inForce(earlier).filter(({ id }) => !known.has(id))
      becomeNewest([...before, ...content.transactions], before.length + content.currentIndex)
    },

    content: () => content,
    onChange: changed.add,
  }
}

/** Joins operations on the same blocks: each field keeps its first value before and gets the last one after. */
function joinOperations(
  before: readonly RevisionOperation[],
  more: readonly RevisionOperation[],
): readonly RevisionOperation[] {
  const joined = new Map(before.map((operation) => [operation.actionGuid, operation]))
  for (const operation of more) {
    const earlier = joined.get(operation.actionGuid)
    const changes = new Map(earlier?.changes.map((change) => [change.key, change]))
    for (const change of operation.changes)
      changes.set(change.key, {
        ...change,
        ...(changes.has(change.key) && { previousValue: changes.get(change.key)!.previousValue }),
      })
    joined.set(operation.actionGuid, { ...operation, ...earlier, changes: [...changes.values()] })
  }
  return [...joined.values()]
}

export type Journal = ReturnType<typeof createJournal>
