import type { Foundation } from '../../ground/foundation'
import { isSameWork } from '../journal/fields'
import type { Journal } from '../journal/journal'

/** In this time the save of a colleague comes who has pressed Save at the same moment. */
const [MOMENT_MS, LOOK_MS] = [2000, 100]

interface SavedAlongOptions extends Pick<Foundation, 'blocks'> {
  journal: Pick<Journal, 'savePoint'>
}

/**
 * Remembers blocks as they are when Save is pressed. A colleague may go on with them before the save is there, and take
 * them along with their own.
 */
export function followSaved(pressed: readonly string[], { blocks, journal }: SavedAlongOptions) {
  const earlier = new Map(
    pressed.map((guid) => [guid, { own: blocks.records.get(guid), saved: journal.savePoint.savedCopy(guid) }]),
  )
  const isDraft = (guid: string) => blocks.records.get(guid)?.modified_user !== undefined

  /** Whoever saved it. A colleague may also have reset or removed it. */
  function isStored(guid: string): boolean {
    const { own, saved } = earlier.get(guid) ?? {}
    const block = blocks.records.get(guid)
    if (!block) return Boolean(own?.is_removed)
    return !isDraft(guid) && !(saved && isSameWork(saved, block))
  }

  return {
    /** Waits for that, and says which of the blocks are still not stored. */
    async notStoredOf(guids: readonly string[]): Promise<readonly string[]> {
      for (let waited = 0; guids.some(isDraft) && waited < MOMENT_MS; waited += LOOK_MS)
        await new Promise((resolve) => setTimeout(resolve, LOOK_MS))
      return guids.filter((guid) => !isStored(guid))
    },
    /** All are as they were before: a colleague has reset them meanwhile, or gone back to a snapshot. */
    isTakenBack: (): boolean => pressed.length > 0 && pressed.every((guid) => !isDraft(guid) && !isStored(guid)),
  }
}
