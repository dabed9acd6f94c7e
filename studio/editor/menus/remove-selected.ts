/*
 * Removes the selected blocks, and asks first if they are more than half of a blueprint with over
 * ten blocks.
 */
import type { Question } from '#core/question'
import type { Foundation } from '../foundation'
import type { Wiring } from '../wiring/wiring'

export interface RemoveSelectedOptions extends Pick<Foundation, 'blocks' | 'selection' | 'canEdit'> {
  wiring: Pick<Wiring, 'removeActions'>
  ask(question: Question): Promise<boolean>
}

/** Of a smaller blueprint anything may go without a question. */
const SMALL = 10

export const createRemoveSelected =
  ({ blocks, selection, canEdit, wiring, ask }: RemoveSelectedOptions) =>
  async (): Promise<void> => {
    // A copy, so what is removed is what the question counted, even if the selection changes while
    // it is open.
    const guids = [...selection.activeActions]
    // Of 12 blocks 7 bring the question and 6 don't; of 10 all may go unasked.
    const isMost = blocks.records.size > SMALL && guids.length > blocks.records.size / 2
    const question = {
      title: 'Remove multiple blocks',
      text: `Are you sure you want to remove ${guids.length} blocks?`,
      yes: `Remove ${guids.length} blocks`,
      no: 'Close',
    }
    if (!isMost || !canEdit() || (await ask(question))) wiring.removeActions(guids)
  }
