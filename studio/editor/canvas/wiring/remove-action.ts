import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { isFunctionReturn } from '../../model/block-kinds'
import type { ActionRecord } from '../../model/records'
import { wiredGuids, withoutWiresTo } from '../../model/wires'

export type RemoveOptions = Pick<Foundation, 'blocks' | 'selection'> & { drafts: Pick<Drafts, 'updateActions'> }

/** Removed blocks stay on the canvas, faded and without wires, until the draft is saved. */
export function createRemoveActions({ blocks, selection, drafts }: RemoveOptions) {
  /** Removes blocks and their wires in one step, so that one undo brings all of it back. */
  return function removeActions(guids: Iterable<string>, name?: string): boolean {
    const isStanding = (guid: string) => blocks.records.has(guid) && !blocks.records.get(guid)!.is_removed
    const gone = new Set([...guids].filter(isStanding))
    const removed = [...gone].map((guid) => blocks.records.get(guid)!)
    const others = [...blocks.records.values()].filter(({ _meta }) => !gone.has(_meta.guid))
    const neighbours = others.filter((block) => wiredGuids(block).some((guid) => gone.has(guid)))
    const description =
      name ?? (gone.size > 1 ? `Deleted ${gone.size} actions` : `Deleted action (${[...gone][0]?.slice(0, 8)})`)

    const changed = [...removed.map(asRemoved), ...neighbours.map((block) => withoutWiresTo(gone, block))]
    const isDone = drafts.updateActions(changed, { kind: 'delete', description })
    if (isDone) selection.select([])
    return isDone
  }
}

function asRemoved(block: ActionRecord): ActionRecord {
  const { custom_pins, ...others } = block
  const fields = custom_pins && !isFunctionReturn(block) ? { ...others, custom_pins } : others
  return { ...fields, in_pins: [], out_pins: [], is_removed: true }
}
