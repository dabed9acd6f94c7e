import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import type { Edits } from './edits'

export type MendWiresOptions = Pick<Foundation, 'blocks' | 'notify'> & Pick<Edits, 'updateActions'>

/** Writes blocks whose wires the editor has put right. Those without a draft become one of the operator's. */
export const createMendWires = ({ blocks, notify, updateActions }: MendWiresOptions) =>
  function mendWires(mended: readonly ActionRecord[]): void {
    const isNew = mended.some(({ _meta }) => !blocks.records.get(_meta.guid)!.modified_user)
    if (updateActions(mended, { skipUndo: true }) && isNew)
      notify({ text: 'A reset left a wire on only one of its blocks. Save to put that right.', tone: 'yellow' })
  }

export type MendWires = ReturnType<typeof createMendWires>
