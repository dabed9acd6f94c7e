import type { Foundation } from '../../ground/foundation'
import { diffFields, isSameSet, isSameValue } from '../journal/fields'
import type { Edit, EditKind, Journal, Step } from '../journal/journal'
import { withResultsOf } from '../../model/component-blocks'
import type { ActionRecord, Position } from '../../model/records'
import { wiredGuids, withoutWiresTo } from '../../model/wires'
import type { Authors } from './authors'
import type { AwaitedNews } from './awaited-news'
import { replacedValues } from './join-edits'
import type { LostTexts } from './lost-texts'
import type { ToldEdits } from './told-edits'
import type { Writes } from './writes'

type Change = Edit['changes'][number]

export type EditsOptions = Pick<Foundation, 'blocks' | 'components' | 'state' | 'username' | 'mayEdit'> & {
  journal: Pick<Journal, 'record' | 'isAsSaved' | 'savePoint'>
  queueChanges: Writes['queueChanges']
  authors: Pick<Authors, 'authorOf' | 'giverOf' | 'noteEdit'>
  news: Pick<AwaitedNews, 'edit' | 'meet'>
  lostTexts: Pick<LostTexts, 'noteEdit'>
  toldEdits: Pick<ToldEdits, 'tellerOf'>
}

export interface EditOptions {
  kind?: EditKind
  /** The name of the step in the list of changes. By default it says what was done to which fields. */
  description?: string
  /** Several edits with the same step are one to undo. */
  step?: Step
  /** The block as the operator saw it when they began to type. */
  begun?: ActionRecord
  /** The edit is no step to undo, as undo itself or what the editor puts right. */
  skipUndo?: boolean
  /** It takes an edit back, and so gives way to what others set in the same moment. */
  isUndo?: boolean
  /** The operator made it on an earlier page, and hasn't seen what has come there since. */
  isPutBack?: boolean
}

/** The one way in which the operator's changes reach the canvas, the undo journal and the cluster. */
export function createEdits(options: EditsOptions) {
  const { blocks, components, state, username, mayEdit, journal, queueChanges, authors, news, lostTexts, toldEdits } =
    options
  const isRemovedByOther = ({ is_removed, modified_user: by }: ActionRecord) => is_removed && by && by !== username()

  /** What a reset has brought back is no text that came meanwhile. */
  function isReset(block: ActionRecord): boolean {
    const author = authors.authorOf(block)
    return author === null || (!block.modified_user && author === username())
  }

  /** Wires that come back may stand in another order than before, which alone is no work. */
  function inSavedOrder(block: ActionRecord): ActionRecord {
    const saved = journal.savePoint.savedCopy(block._meta.guid)
    const pinsOf = (key: 'in_pins' | 'out_pins') =>
      saved && saved[key] !== block[key] && isSameSet(saved[key], block[key]) ? saved[key] : block[key]
    return { ...block, in_pins: pinsOf('in_pins'), out_pins: pinsOf('out_pins') }
  }

  /** Puts the operator's name on the block. One that is again as it was saved has none: the cluster drops its draft. */
  function signed(edited: ActionRecord): ActionRecord {
    const { modified_user: _, ...block } = inSavedOrder(edited)
    if (!journal.isAsSaved(block)) return { ...block, modified_user: username() }
    return withResultsOf(journal.savePoint.savedCopy(block._meta.guid)!, block)
  }

  /** The cluster refuses a wire to a block that is gone. One that is saved so would keep the block from being edited. */
  function withoutWiresToGone(block: ActionRecord): ActionRecord {
    const saved = journal.savePoint.savedCopy(block._meta.guid)
    const gone = new Set(saved && wiredGuids(saved).filter((guid) => !blocks.records.has(guid)))
    return gone.size ? withoutWiresTo(gone, block) : block
  }

  /** Notes whose text came into a field while the operator typed there, and gives way to theirs. */
  function meetTypedOver(begun: ActionRecord, { before, after }: Change): void {
    const replacedIn = (copy: ActionRecord) => replacedValues(begun, after, copy)
    // Without such a text this copy is no news. It shows the own text over what a pending edit has met.
    if (isReset(before) || !replacedIn(before).length) return
    const fields: Partial<ActionRecord> = after
    const replaced = diffFields(begun, before).find(({ key, newValue }) => !isSameValue(fields[key], newValue))
    const teller = replaced && toldEdits.tellerOf(begun._meta.guid, replaced.key, replaced.newValue)
    const who = teller ?? authors.giverOf(before, replacedIn)
    news.meet({ own: after, theirs: before, base: begun, who, isOwn: who === username() })
  }

  /**
   * Changes all of the blocks or none, as one step to undo, and answers whether it did. As long as a colleague's
   * removal of a block isn't saved, an edit keeps the block, and both hear of it.
   */
  function updateActions(changed: readonly ActionRecord[], options: EditOptions = {}): boolean {
    const { kind = 'update', description, step, begun, skipUndo = false, isUndo = false, isPutBack = false } = options
    if (!changed.length || !mayEdit()) return false
    const changes = changed.flatMap((block) => {
      const before = blocks.records.get(block._meta.guid)
      if (!before) return []
      const kept = isRemovedByOther(before) ? withoutRemoval(block) : block
      return [{ before, after: signed(components.rebuilt(withoutWiresToGone(kept), before)) }]
    })
    // One of the blocks is gone: the others alone would be half of the change.
    if (changes.length < changed.length) return false
    // The editor puts things right without a name. That is nobody's news.
    const isByHand = !skipUndo || description !== undefined
    if (isByHand) lostTexts.noteEdit(changes, !skipUndo)
    blocks.put(changes.map(({ after }) => after))
    queueChanges(changes)
    const kept = changes.flatMap(({ before }) => (isRemovedByOther(before) ? before : []))
    // To undo the edit must not remove the block again.
    const done = changes.map(({ before, after }) => ({
      before: kept.includes(before) ? withoutRemoval(before) : before,
      after,
    }))
    if (!skipUndo) {
      journal.record({ kind, description, step, changes: done })
      changes.forEach(authors.noteEdit)
    }
    if (!isByHand) return true
    const typed = begun && changes.find(({ after }) => after._meta.guid === begun._meta.guid)
    for (const change of changes)
      news.edit(change === typed ? asTyped(change, begun!) : change.before, change.after, {
        skipUndo,
        isUndo,
        isPutBack,
      })
    for (const theirs of kept) {
      // With the wires that the removal has cost the block.
      const base = journal.savePoint.savedCopy(theirs._meta.guid) ?? withoutRemoval(theirs)
      news.meet({ own: base, theirs, base, who: theirs.modified_user })
    }
    if (begun && typed) meetTypedOver(begun, typed)
    return true
  }

  return {
    signed,
    updateActions,
    /** Takes an edited copy of a block. Pins, wires and size on the canvas follow by themselves. */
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

/** The block before the edit, where what was typed over is as the operator has seen it. */
function asTyped({ before, after }: Change, begun: ActionRecord): ActionRecord {
  const seen: Partial<ActionRecord> = begun
  return { ...before, ...Object.fromEntries(diffFields(before, after).map(({ key }) => [key, seen[key]])) }
}

function withoutRemoval(block: ActionRecord): ActionRecord {
  const { is_removed: _, ...kept } = block
  return kept as ActionRecord
}

export type Edits = ReturnType<typeof createEdits>
