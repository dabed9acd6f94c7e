import type { Question } from '#core/dialogs/question'
import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import type { Wiring } from '../../canvas/wiring/wiring'

export interface RemoveSelectedOptions extends Pick<Foundation, 'blocks' | 'selection' | 'canEdit'> {
  wiring: Pick<Wiring, 'removeActions'>
  ask(question: Question): Promise<boolean>
  removed(blocks: readonly ActionRecord[]): void
}

/** On a blueprint with fewer blocks than this the operator isn't asked. */
const SMALL = 10

export const createRemoveSelected =
  ({ blocks, selection, canEdit, wiring, ask, removed }: RemoveSelectedOptions) =>
  async (): Promise<void> => {
    const guids = [...selection.activeActions]
    const isMost = blocks.records.size > SMALL && guids.length > blocks.records.size / 2
    const question = {
      title: 'Remove multiple blocks',
      text: `Are you sure you want to remove ${guids.length} blocks?`,
      yes: `Remove ${guids.length} blocks`,
      no: 'Close',
    }
    if (isMost && canEdit() && !(await ask(question))) return
    const standing = guids.flatMap((guid) => blocks.records.get(guid) ?? [])
    if (wiring.removeActions(guids)) removed(standing)
  }
