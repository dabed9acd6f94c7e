import type { Drafts } from '../drafts/drafts'
import type { Foundation } from '../foundation'
import type { Journal } from '../journal/journal'
import { reversed, takeBack } from '../journal/take-back'

type UndoOptions = Pick<Foundation, 'blocks' | 'mayEdit' | 'notify'> & {
  journal: Pick<Journal, 'next' | 'move'>
  drafts: Pick<Drafts, 'updateActions'>
}

/** Takes steps back and does them again, as edits like any other. */
export function createUndo({ blocks, mayEdit, notify, journal, drafts }: UndoOptions) {
  /** Steps of which nothing stands any more are passed over at once, but what lies behind them needs another press. */
  function apply(direction: 'undo' | 'redo'): void {
    let step = journal.next(direction)
    if (!step || !mayEdit()) return
    let isStale = false
    while (step) {
      const operations = direction === 'undo' ? step.operations : step.operations.map(reversed)
      const { blocks: changed, isWhole } = takeBack(operations, blocks.records)
      if (changed.length && isStale) break
      const { description } = step
      if (changed.length && !drafts.updateActions(changed, { description, skipUndo: true })) return
      journal.move(direction)
      isStale = !isWhole
      step = changed.length ? undefined : journal.next(direction)
    }
    if (isStale) notify({ text: 'Some of it was changed since, and stays as it is.', tone: 'yellow' })
  }

  return { undoRecent: () => apply('undo'), redoRecent: () => apply('redo') }
}

export type Undo = ReturnType<typeof createUndo>
