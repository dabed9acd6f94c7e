import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import type { Edits } from './edits'

export type MendWiresOptions = Pick<Foundation, 'blocks' | 'canSave' | 'notify'> & Pick<Edits, 'updateActions'>

/** Writes blocks whose wires the editor has put right. Those without a draft become one of the operator's. */
export const createMendWires = ({ blocks, canSave, notify, updateActions }: MendWiresOptions) =>
  function mendWires(mended: readonly ActionRecord[]): void {
    const isNew = ({ _meta }: ActionRecord) => !blocks.records.get(_meta.guid)!.modified_user
    // Nobody else could save the draft, and a reset would bring it again.
    const own = mended.filter((block) => canSave() || !isNew(block))
    const isTold = canSave() && own.some(isNew)
    if (updateActions(own, { skipUndo: true }) && isTold)
      notify({ text: 'A wire was left on only one of its blocks. Save to put that right.', tone: 'yellow' })
  }

export type MendWires = ReturnType<typeof createMendWires>
