import { shallowReactive, toRaw } from 'vue'
import { createListeners } from './listeners'
import type { ActionRecord } from '../model/records'

export interface BlockChange {
  readonly guid: string
  readonly before: ActionRecord | undefined
  /** Undefined if the block left the canvas. */
  readonly after: ActionRecord | undefined
}

/**
 * The store of the open blueprint's blocks. It knows nothing of drafts, undo or drawing, which follow its changes. The
 * operator's edits go through `updateActionWithData`, never directly to this store.
 */
export function createBlocks() {
  /** The blocks for components. A component that reads one is drawn again when that block's record changes. */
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
    /** The same blocks for loops, where Vue's tracking of each would cost too much. */
    records: toRaw(map) as ReadonlyMap<string, ActionRecord>,

    /** Puts several blocks at once, so that nobody who follows sees a wire on one of its blocks only. */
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
