import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import { areFitting, wiredGuids } from '../../model/wires'
import type { Journal } from '../journal/journal'

export type HalfSavedOptions = Pick<Foundation, 'blocks' | 'people'> & { journal: Pick<Journal, 'savePoint'> }

/**
 * Says whose work has to be saved, too, before the wires of these blocks are as the canvas shows them: a wire stands on
 * both of its blocks, and each is saved by whoever changed it last. One that was cut still runs until then.
 */
export function halfSavedText(
  sent: readonly ActionRecord[],
  theirs: readonly string[],
  { blocks, journal, people }: HalfSavedOptions,
): string {
  const own = new Map(sent.map((block) => [block._meta.guid, block]))
  function isHalfSaved(guid: string): boolean {
    const shown = blocks.records.get(guid)!
    const saved = journal.savePoint.savedCopy(guid) ?? { ...shown, in_pins: [], out_pins: [] }
    return [...wiredGuids(shown), ...wiredGuids(saved)].some((other) => {
      const block = own.get(other)
      return block !== undefined && !areFitting(block, saved)
    })
  }
  const names = new Set(
    theirs.filter(isHalfSaved).map((guid) => people.nameOf(blocks.records.get(guid)!.modified_user!)),
  )
  if (!names.size) return ''
  const listed = new Intl.ListFormat('en').format(names)
  return `Some wires change only once unsaved work of ${listed} is saved, too.`
}
