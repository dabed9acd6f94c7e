import type { Lifetime } from '#core/events/lifetime'
import { isAgentAuthor } from '#libs/agent-drafts'
import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import type { Journal } from '../journal/journal'
import type { Authors } from './authors'
import type { Edits } from './edits'
import type { Theirs } from './glossary'
import { isSameBlock } from './late-writes'
import type { LeftWork } from './left-work'
import type { ToldEdits } from './told-edits'
import type { Writes } from './writes'

export type GivenBackOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'state' | 'username'> &
  Pick<Edits, 'signed'> & {
    authors: Pick<Authors, 'giverOf' | 'hadRemoved' | 'hasDoneAll' | 'setSince'>
    journal: Pick<Journal, 'savePoint'>
    left: Pick<LeftWork, 'isAsLeft'>
    toldEdits: Pick<ToldEdits, 'isSetByOthers'>
    writes: Pick<Writes, 'isPending' | 'queueChanges' | 'storedCopy'>
    lifetime: Pick<Lifetime, 'after'>
  }

/** Whoever undoes an edit may go on in the next moment. */
const SETTLED_MS = 2000

/**
 * A colleague has undone what they did in a draft, and all that is left is the operator's. The cluster signs the draft
 * with the colleague's name, so that only they could save it: it is written again, and is the operator's.
 */
export function createGivenBack(options: GivenBackOptions) {
  const { authors, blocks, canEdit, journal, left, lifetime, signed, state, toldEdits, username, writes } = options
  /** The copies that were written again, by block. Two windows that argue about the same one stop at once. */
  const taken = new Map<string, Theirs>()

  function takeBack(theirs: Theirs): void {
    const { guid } = theirs._meta
    if (blocks.records.get(guid) !== theirs || writes.isPending(guid) || !canEdit()) return
    taken.set(guid, theirs)
    const own = signed(theirs)
    blocks.put([own])
    // An edit that changes nothing in a draft of theirs would count as undone.
    writes.queueChanges([{ before: own, after: own }])
  }

  /** Whether the operator was the last to remove the block. The colleague has only written that along. */
  function isOwnRemoval(guid: string): boolean {
    const isStored = writes.storedCopy(guid)?.is_removed === true
    return isStored && authors.hadRemoved(guid) && !toldEdits.isSetByOthers(guid, 'is_removed', true)
  }

  function isGivenBack(block: Theirs): boolean {
    const { modified_user: author } = block
    if (!author || author === username() || isAgentAuthor(author)) return false
    if (block.is_removed) return isOwnRemoval(block._meta.guid)
    const saved = journal.savePoint.savedCopy(block._meta.guid)
    if (left.isAsLeft(block) || (saved && authors.hasDoneAll(saved, block))) return true
    const isAsBefore = authors.giverOf(block, (copy) => isSameBlock(copy, block)) === username()
    return isAsBefore && authors.setSince(undefined, block).length > 0
  }

  return {
    follow(changes: readonly BlockChange[]): void {
      // The timeline shows the blocks of another day.
      if (state.timelineMode || state.servingFromCache) return
      for (const { guid, after } of changes) {
        if (!after) continue
        const earlier = taken.get(guid)
        const isSame = earlier !== undefined && isSameBlock(earlier, after)
        if (!isSame) taken.delete(guid)
        if (!isSame && isGivenBack(after)) lifetime.after(SETTLED_MS, () => takeBack(after))
      }
    },
  }
}
