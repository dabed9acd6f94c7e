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

  /** The saved state of a block. Missing if the block was never saved, or if only drafts of it were seen here. */
  function savedCopy(guid: string): ActionRecord | undefined {
    const block = seen.get(guid)
    return block?.modified_user ? undefined : block
  }

  function operationOn(block: ActionRecord): RevisionOperation {
    const before = seen.get(block._meta.guid)
    const type = block.is_removed ? 'delete' : before ? 'update' : 'create'
    const changes = before ? diffWork(before, block) : diffFields({}, block)
    return { type, actionGuid: block._meta.guid, changes }
  }

  return {
    savedCopy,

    /** Notes the saved states in an answer of the cluster, where each row holds them beside the draft. */
    noteRead(rows: readonly unknown[]): void {
      for (const row of rows) {
        if (!isObject(row) || !isObject(row.unsaved) || row.unsaved.is_created) continue
        const saved = readBlock({ ...row, unsaved: undefined })
        if (saved) seen.set(saved._meta.guid, saved)
      }
    },

    /** Notes the state of every block that comes to the canvas. One without `modified_user` has no unsaved work. */
    follow(changes: readonly BlockChange[]): void {
      for (const { guid, before, after } of changes) {
        if (!after) seen.delete(guid)
        // The block was only built anew because its component has changed. The cluster still has the earlier state.
        else if (isBuilt(after) && before && !before.modified_user && before._meta === after._meta) continue
        else if (!after.modified_user || (!seen.has(guid) && !after.is_created)) seen.set(guid, after)
      }
    },

    /** Notes the saved state of a block that has been changed again since. */
    put: (block: ActionRecord): void => void seen.set(block._meta.guid, block),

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
