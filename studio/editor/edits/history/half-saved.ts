import type { Foundation } from '../../ground/foundation'
import type { ActionRecord } from '../../model/records'
import { isWire, lineKey, wiredGuids } from '../../model/wires'
import type { Journal } from '../journal/journal'

export type HalfSavedOptions = Pick<Foundation, 'blocks' | 'people'> & { journal: Pick<Journal, 'savePoint'> }

/** The wires that a block has to another one, by names that are the same at both ends. */
const wiresTo = (other: string, { _meta: { guid }, in_pins, out_pins }: ActionRecord): string[] => [
  ...in_pins.flatMap((end) => (isWire(end) && end.action_guid === other ? lineKey(other, guid, end) : [])),
  ...out_pins.flatMap((end) => (isWire(end) && end.action_guid === other ? lineKey(guid, other, end) : [])),
]

/**
 * Says whose work has to be saved, too, before the wires of these blocks are as the canvas shows them: a wire stands on
 * both of its blocks, and each is saved by whoever changed it last. One that was cut still runs until then.
 */
export function halfSavedText(
  sent: readonly ActionRecord[],
  theirs: readonly string[],
  { blocks, journal, people }: HalfSavedOptions,
): string {
  const standing = new Map(sent.flatMap((block) => (block.is_removed ? [] : [[block._meta.guid, block]])))
  function isHalfSaved(guid: string): boolean {
    const saved = journal.savePoint.savedCopy(guid)
    const neighbours = [...wiredGuids(blocks.records.get(guid)!), ...(saved ? wiredGuids(saved) : [])]
    return neighbours.some((other) => {
      const block = standing.get(other)
      const ends = saved ? wiresTo(other, saved) : []
      return block !== undefined && String(wiresTo(guid, block).toSorted()) !== String(ends.toSorted())
    })
  }
  const names = new Set(
    theirs.filter(isHalfSaved).map((guid) => people.nameOf(blocks.records.get(guid)!.modified_user!)),
  )
  if (!names.size) return ''
  const listed = new Intl.ListFormat('en').format(names)
  return `New and cut wires to unsaved work of ${listed} take full effect once that is saved, too.`
}
