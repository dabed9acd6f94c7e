import type { Drafts } from '../drafts/drafts'
import type { Foundation } from '../foundation'
import type { Journal } from './journal'
import { reversed, takeBack } from './take-back'

type UndoOptions = Pick<Foundation, 'blocks' | 'notify'> & {
  journal: Pick<Journal, 'next' | 'move'>
  drafts: Pick<Drafts, 'updateActions'>
}

/** Takes steps back and does them again, as edits like any other. */
export function createUndo({ blocks, notify, journal, drafts }: UndoOptions) {
  function apply(direction: 'undo' | 'redo'): void {
    const step = journal.next(direction)
    if (!step) return
    const operations = direction === 'undo' ? step.operations : step.operations.map(reversed)
    const { blocks: changed, isWhole } = takeBack(operations, blocks.records)
    const { description } = step
    if (changed.length && !drafts.updateActions(changed, { description, skipUndo: true })) return
    journal.move(direction)
    if (!isWhole) notify('Some of it was changed since, and stays as it is.', 'orange')
  }

  return { undoRecent: () => apply('undo'), redoRecent: () => apply('redo') }
}

export type Undo = ReturnType<typeof createUndo>
