import { shallowReactive, toRaw } from 'vue'
import { createListeners } from './listeners'
import type { ActionRecord } from '../model/records'

export interface BlockChange {
  readonly guid: string
  readonly before: ActionRecord | undefined
  /** Undefined: the block left the canvas. */
  readonly after: ActionRecord | undefined
}

/**
 * The one store of the open blueprint's blocks. It knows nothing of drafts, undo or drawing: those follow its changes.
 * An edit by the operator goes through `updateActionWithData`, never directly here.
 */
export function createBlocks() {
  /** What components read. A component that reads one block is drawn again when that block's record is another. */
  const map = shallowReactive(new Map<string, ActionRecord>())
  const changed = createListeners<[changes: readonly BlockChange[]]>()

  function apply(changes: BlockChange[]): void {
    for (const { guid, after } of changes) {
      if (after) map.set(guid, after)
      else map.delete(guid)
    }
    if (changes.length) changed.tell(changes)
  }

  return {
    map: map as ReadonlyMap<string, ActionRecord>,
    /** The same blocks for loops, without the cost of following each. */
    records: toRaw(map) as ReadonlyMap<string, ActionRecord>,

    /** Together, so that whoever follows never sees a wire on one of its blocks only. */
    put(blocks: readonly ActionRecord[]): void {
      const fresh = blocks.map((after) => ({ guid: after._meta.guid, before: toRaw(map).get(after._meta.guid), after }))
      apply(fresh.filter(({ before, after }) => before !== after))
    },

    remove(guids: Iterable<string>): void {
      const present = [...guids].filter((guid) => toRaw(map).has(guid))
      apply(present.map((guid) => ({ guid, before: toRaw(map).get(guid), after: undefined })))
    },

    onChange: changed.add,
  }
}

export type Blocks = ReturnType<typeof createBlocks>
