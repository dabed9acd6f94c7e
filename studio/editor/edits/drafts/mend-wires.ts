import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import { wiredGuids } from '../../model/wires'
import type { Edits } from './edits'

export type MendWiresOptions = Pick<Foundation, 'blocks' | 'canSave' | 'notify'> & Pick<Edits, 'updateActions'>

/** Writes blocks whose wires the editor has put right. Those without a draft become one of the operator's. */
export const createMendWires = ({ blocks, canSave, notify, updateActions }: MendWiresOptions) =>
  function mendWires(mended: readonly ActionRecord[]): void {
    const shown = ({ _meta }: ActionRecord) => blocks.records.get(_meta.guid)!
    const isNew = (block: ActionRecord) => !shown(block).modified_user
    // The cluster refuses every later edit of a block whose wire ends nowhere.
    const isNeeded = (block: ActionRecord) =>
      wiredGuids(shown(block)).some((guid) => !blocks.records.has(guid) || blocks.records.get(guid)!.is_removed)
    // Nobody else could save the draft, and a reset would bring it again.
    const own = mended.filter((block) => canSave() || !isNew(block) || isNeeded(block))
    const isTold = canSave() && own.some(isNew)
    if (updateActions(own, { skipUndo: true }) && isTold)
      notify({ text: 'A reset left a wire on only one of its blocks. Save to put that right.', tone: 'yellow' })
  }

export type MendWires = ReturnType<typeof createMendWires>
