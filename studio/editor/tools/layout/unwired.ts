import type { Foundation } from '../../ground/foundation'
import type { Journal } from '../../edits/journal/journal'
import type { ActionRecord } from '../../model/records'
import type { Remote } from '../../together/remote/remote'
import type { Wiring } from '../../canvas/wiring/wiring'
import { deletedText, deletionStepText } from './layout-texts'
import { isRemoved } from './records'
import type { Runs } from './runs'

export interface UnwiredOptions extends Pick<Foundation, 'blocks' | 'selection'>, Pick<Runs, 'state' | 'setBar'> {
  journal: Pick<Journal, 'next'>
  remote: Pick<Remote, 'canvasFit'>
  wiring: Pick<Wiring, 'removeActions'>
}

const calledBy = ({ function: called, modal, selected_functions = [] }: ActionRecord) =>
  [called, modal, ...selected_functions].map((one) => one?._meta?.guid)

/** Shows or removes the blocks for which a layout found no wires. */
export function createUnwired({ blocks, selection, state, setBar, journal, remote, wiring }: UnwiredOptions) {
  const standing = (guids: readonly string[] = []): ActionRecord[] =>
    guids.flatMap((guid) => blocks.records.get(guid) ?? []).filter((block) => !isRemoved(block))
  const guidsOf = (records: readonly ActionRecord[]) => records.map(({ _meta }) => _meta.guid)

  return {
    showUnwiredBlocks(): void {
      const guids = guidsOf(standing(state.layoutBar?.unwired?.guids))
      if (!guids.length) return
      selection.select(guids)
      void remote.canvasFit({ guids })
    },

    deleteUnwiredBlocks(): void {
      const { layoutBar: bar } = state
      // Only blocks that are still without wires and values are removed, and that no block has begun to call.
      const called = new Set(standing([...blocks.records.keys()]).flatMap(calledBy))
      const bare = standing(bar?.unwired?.guids).filter(
        ({ _meta, in_pins, out_pins }) => !in_pins.length && !out_pins.length && !called.has(_meta.guid),
      )
      const gone = guidsOf([...bare, ...standing(bar?.unwired?.frames)])
      if (!bar || !gone.length || !wiring.removeActions(gone, deletionStepText(bare.length))) return
      const notes = [...bar.notes, deletedText(bare.length)]
      setBar({ ...bar, notes, unwired: null, transactionId: journal.next('undo')?.id ?? null })
    },
  }
}
