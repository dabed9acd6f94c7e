import type { Foundation } from '../foundation'
import type { EditKind, Journal } from '../journal/journal'
import type { ActionRecord, Position } from '../model/records'
import type { Writes } from './writes'

export type EditsOptions = Pick<Foundation, 'blocks' | 'state' | 'username' | 'mayEdit'> & {
  journal: Pick<Journal, 'record' | 'isAsSaved'>
  queueChanges: Writes['queueChanges']
}

export interface EditOptions {
  kind?: EditKind
  /** What the step is called beside undo; by default it says what was done to which fields. */
  description?: string
  /** Undo and redo themselves are no steps. */
  skipUndo?: boolean
}

/** The one way in which the operator's changes reach the canvas, the undo journal and the cluster. */
export function createEdits({ blocks, state, username, mayEdit, journal, queueChanges }: EditsOptions) {
  /** A block that is again as it was saved is nobody's change, and the cluster drops its draft. */
  function signed(edited: ActionRecord): ActionRecord {
    const { modified_user: _, ...block } = edited
    return journal.isAsSaved(block) ? block : { ...block, modified_user: username() }
  }

  /** All of the blocks or none, as one step to undo. Answers whether the change was made. */
  function updateActions(changed: readonly ActionRecord[], options: EditOptions = {}): boolean {
    const { kind = 'update', description, skipUndo = false } = options
    if (!changed.length || !mayEdit()) return false
    const changes = changed.flatMap((block) => {
      const before = blocks.records.get(block._meta.guid)
      return before ? [{ before, after: signed(block) }] : []
    })
    // A block that has gone meanwhile would leave the others with half of the change.
    if (changes.length < changed.length) return false
    blocks.put(changes.map(({ after }) => after))
    queueChanges(changes)
    if (!skipUndo) journal.record({ kind, description, changes })
    return true
  }

  return {
    signed,
    updateActions,
    /** Takes an edited copy of a block. What follows from the record (pins, wires, size) follows by itself. */
    updateActionWithData: (block: ActionRecord, options?: EditOptions): boolean => updateActions([block], options),

    updateActionPositionBulk(positions: ReadonlyMap<string, Position>): boolean {
      const snap = (value: number) => Math.round(Math.round(value) / state.grid_size) * state.grid_size
      const moved = [...positions].flatMap(([guid, [top, left]]) => {
        const block = blocks.records.get(guid)
        return block ? [{ ...block, position: [snap(top), snap(left)] as const }] : []
      })
      const description = moved.length > 1 ? `Moved ${moved.length} actions` : 'Moved action'
      return updateActions(moved, { kind: 'move', description })
    },
  }
}

export type Edits = ReturnType<typeof createEdits>
