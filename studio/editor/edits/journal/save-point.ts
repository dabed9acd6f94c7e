import { isObject } from '#libs/values'
import type { BlockChange } from '../../ground/blocks'
import { isBuilt } from '../../model/component-blocks'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import { diffFields, diffWork, isSameWork } from './fields'
import type { RevisionOperation } from './journal'

/** The blocks as the cluster has saved them, as far as this window has seen. */
export function createSavePoint() {
  /** Where a draft came here without its saved state, that draft: nothing older is known. */
  const seen = new Map<string, ActionRecord>()

  /** None for a block that was never saved, or whose saved state this window hasn't seen. */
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

    /** Blocks as the cluster tells of them: under each draft lies what was saved. */
    noteRead(rows: readonly unknown[]): void {
      for (const row of rows) {
        if (!isObject(row) || !isObject(row.unsaved) || row.unsaved.is_created) continue
        const saved = readBlock({ ...row, unsaved: undefined })
        if (saved) seen.set(saved._meta.guid, saved)
      }
    },

    /** Sees every block that comes to the canvas. One without unsaved work names nobody. */
    follow(changes: readonly BlockChange[]): void {
      for (const { guid, before, after } of changes) {
        if (!after) seen.delete(guid)
        // Only built anew, for its component has changed: the cluster has it as it was.
        else if (isBuilt(after) && before && !before.modified_user && before._meta === after._meta) continue
        else if (!after.modified_user || (!seen.has(guid) && !after.is_created)) seen.set(guid, after)
      }
    },

    /** For a block that was saved, and has been changed again since. */
    put: (block: ActionRecord): void => void seen.set(block._meta.guid, block),

    /** An edit that was taken back by hand leaves no unsaved work. */
    isAsSaved(block: ActionRecord): boolean {
      const saved = savedCopy(block._meta.guid)
      return saved !== undefined && !block.is_removed && isSameWork(saved, block)
    },

    /** What was done to these blocks since they were saved. */
    operationsOn: (blocks: readonly ActionRecord[]): RevisionOperation[] =>
      blocks.map(operationOn).filter(({ changes }) => changes.length),
  }
}
