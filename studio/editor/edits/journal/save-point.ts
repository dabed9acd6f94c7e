import { isObject } from '#libs/values'
import type { BlockChange } from '../../ground/blocks'
import { isBuilt } from '../../model/component-blocks'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import { diffFields, diffWork, isSameWork } from './fields'
import type { RevisionOperation } from './journal'

/** Knows the saved state of blocks, as far as this window has seen it. */
export function createSavePoint() {
  /** The saved state of each block. If only a draft was seen, that draft: nothing older is known. */
  const seen = new Map<string, ActionRecord>()
  /** In which turn each saved state came. */
  const turns = new WeakMap<ActionRecord, number>()
  let turn = 1

  /** The saved state of a block. Missing if the block was never saved, or if only drafts of it were seen here. */
  function savedCopy(guid: string): ActionRecord | undefined {
    const block = seen.get(guid)
    return block?.modified_user ? undefined : block
  }

  /** `first`: its turn where this is the first state of the block that is seen. */
  function noteSaved(block: ActionRecord, first?: number): void {
    const earlier = savedCopy(block._meta.guid)
    // A reset brings the same state again.
    const isSame = earlier && isSameWork(earlier, block)
    if (!turns.has(block)) turns.set(block, isSame ? turns.get(earlier)! : ((earlier ? undefined : first) ?? ++turn))
    seen.set(block._meta.guid, block)
  }

  function operationOn(block: ActionRecord): RevisionOperation {
    const before = seen.get(block._meta.guid)
    const type = block.is_removed ? 'delete' : before ? 'update' : 'create'
    const changes = before ? diffWork(before, block) : diffFields({}, block)
    return { type, actionGuid: block._meta.guid, changes }
  }

  return {
    savedCopy,
    /** Grows with every save: of two blocks it tells which was saved last. */
    turnOf: (guid: string): number => turns.get(savedCopy(guid)!) ?? 0,

    /** Notes in which order these were saved before they were seen here. All others count as older. */
    noteOrder(guids: readonly string[]): void {
      for (const saved of guids.flatMap((guid) => savedCopy(guid) ?? [])) turns.set(saved, ++turn)
    },

    /** Notes the saved states in an answer of the cluster, where each row holds them beside the draft. */
    noteRead(rows: readonly unknown[]): void {
      for (const row of rows) {
        if (!isObject(row) || !isObject(row.unsaved) || row.unsaved.is_created) continue
        const saved = readBlock({ ...row, unsaved: undefined })
        // Wires between it and a block without a draft are newer there: the draft has them as they are at that block.
        if (saved) noteSaved(saved, 0)
      }
    },

    /** Notes the state of every block that comes to the canvas. One without `modified_user` has no unsaved work. */
    follow(changes: readonly BlockChange[]): void {
      for (const { guid, before, after } of changes) {
        if (!after) seen.delete(guid)
        // The block was only built anew because its component has changed. The cluster still has the earlier state.
        else if (isBuilt(after) && before && !before.modified_user && before._meta === after._meta) continue
        else if (!after.modified_user) noteSaved(after, before ? undefined : 1)
        else if (!seen.has(guid) && !after.is_created) seen.set(guid, after)
      }
    },

    /** Notes the saved state of a block that has been changed again since. */
    put: (block: ActionRecord): void => noteSaved(block),

    /** The block isn't saved any longer, though an edit keeps it on the canvas. */
    forget: (guid: string): void => void seen.delete(guid),

    /** Whether a block equals its saved state, as after an edit that was undone by hand. */
    isAsSaved(block: ActionRecord): boolean {
      const saved = savedCopy(block._meta.guid)
      return saved !== undefined && !block.is_removed && isSameWork(saved, block)
    },

    /** The changes of these blocks since they were saved. */
    operationsOn: (blocks: readonly ActionRecord[]): RevisionOperation[] =>
      blocks.map(operationOn).filter(({ changes }) => changes.length),
  }
}
