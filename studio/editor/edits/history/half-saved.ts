import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import { fittedTo, wiredGuids } from '../../model/wires'
import { isSameWork } from '../journal/fields'
import type { Journal } from '../journal/journal'

export type HalfSavedOptions = Pick<Foundation, 'blocks' | 'people'> & { journal: Pick<Journal, 'savePoint'> }

/**
 * Says whose work has to be saved, too, before the wires of these blocks are whole: a wire stands on both of its blocks,
 * and each is saved by whoever changed it last.
 */
export function halfSavedText(
  sent: readonly ActionRecord[],
  isTheirs: (guid: string) => boolean,
  { blocks, journal, people }: HalfSavedOptions,
): string {
  function isWhole(block: ActionRecord, other: string): boolean {
    const saved = journal.savePoint.savedCopy(other) ?? { ...blocks.records.get(other)!, in_pins: [], out_pins: [] }
    return isSameWork(block, fittedTo(saved, block))
  }
  const others = sent.flatMap((block) => wiredGuids(block).filter((guid) => isTheirs(guid) && !isWhole(block, guid)))
  const names = new Set(others.map((guid) => people.nameOf(blocks.records.get(guid)!.modified_user!)))
  if (!names.size) return ''
  const listed = new Intl.ListFormat('en').format(names)
  return `Wires to unsaved work of ${listed} are whole once that is saved, too.`
}
