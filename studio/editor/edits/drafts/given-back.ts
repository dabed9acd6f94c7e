import type { Lifetime } from '#core/events/lifetime'
import type { Foundation } from '../../ground/foundation'
import type { Authors } from './authors'
import type { Edits } from './edits'
import type { Theirs } from './glossary'
import { isSameBlock } from './late-writes'
import type { Writes } from './writes'

export type GivenBackOptions = Pick<Foundation, 'blocks' | 'isReadOnly' | 'mayEdit' | 'username'> &
  Pick<Edits, 'signed'> & {
    authors: Pick<Authors, 'giverOf' | 'setSince'>
    writes: Pick<Writes, 'isPending' | 'queueChanges'>
    lifetime: Pick<Lifetime, 'after'>
  }

/** Whoever undoes an edit may go on in the next moment. */
const SETTLED_MS = 1000

/**
 * A colleague has edited a draft of the operator and undone that. The cluster signs the draft with their name, so that
 * only they could save it: it is written again, and is the operator's.
 */
export function createGivenBack(options: GivenBackOptions) {
  const { authors, blocks, isReadOnly, lifetime, mayEdit, signed, username, writes } = options
  /** The copies that were written again, by block. Nobody gets into an argument about the same one. */
  const taken = new Map<string, Theirs>()

  function takeBack(theirs: Theirs): void {
    const { guid } = theirs._meta
    if (blocks.records.get(guid) !== theirs || writes.isPending(guid) || isReadOnly.value || !mayEdit()) return
    taken.set(guid, theirs)
    const own = signed(theirs)
    blocks.put([own])
    // An edit that changes nothing in a draft of theirs would count as undone.
    writes.queueChanges([{ before: own, after: own }])
  }

  return function hear(theirs: Theirs): void {
    const earlier = taken.get(theirs._meta.guid)
    if (!theirs.modified_user || theirs.is_removed || (earlier && isSameBlock(earlier, theirs))) return
    const isOwn = authors.giverOf(theirs, (copy) => isSameBlock(copy, theirs)) === username()
    if (isOwn && authors.setSince(undefined, theirs).length) lifetime.after(SETTLED_MS, () => takeBack(theirs))
  }
}
