import type { Foundation } from '../../ground/foundation'
import { isSameWork } from '../journal/fields'
import type { ActionRecord } from '../../model/records'
import { areFitting, fittedTo, wiredGuids } from '../../model/wires'
import type { Authors } from './authors'
import type { MendWires } from './mend-wires'
import type { WithSavedEnds } from './saved-ends'

export type FitWiresOptions = Pick<Foundation, 'blocks' | 'username'> & {
  authors: Pick<Authors, 'authorOf'>
  mendWires: MendWires
  withSavedEnds: WithSavedEnds
}

/**
 * Makes the wires fit again between blocks that were reset or are gone and their neighbours, which stayed as they were.
 * Whoever has work in the neighbour does it, or has saved it; where that is nobody, whoever has reset the other block.
 * If they have left by now, `contested-pins.ts` does it a moment later.
 */
export const createFitWires = ({ blocks, username, authors, mendWires, withSavedEnds }: FitWiresOptions) =>
  /** `changed`: what was reset, and what is gone, without its pins. `isOwnDoing`: the operator did it. */
  function fitWires(changed: readonly ActionRecord[], isOwnDoing: boolean): void {
    if (!changed.length) return
    const neighbours = new Map(changed.map((other) => [other._meta.guid, new Set(wiredGuids(other))]))
    for (const [guid, block] of blocks.records) for (const other of wiredGuids(block)) neighbours.get(other)?.add(guid)

    const fitted = new Map<string, ActionRecord>()
    const now = (guid: string) => fitted.get(guid) ?? blocks.records.get(guid)
    function put(next: ActionRecord): void {
      const { guid } = next._meta
      if (!isSameWork(now(guid)!, next)) fitted.set(guid, next)
    }
    const pairs: [own: string, other: ActionRecord][] = []
    for (const other of changed) {
      const { guid } = other._meta
      const isGone = !blocks.records.has(guid)
      function isOwn(neighbour: string): boolean {
        const block = blocks.records.get(neighbour)
        if (!block) return isOwnDoing
        if (areFitting(block, other)) return false
        const author = authors.authorOf(block)
        return author === username() || (isOwnDoing && !block.modified_user && (isGone || !author))
      }
      const own = [...neighbours.get(guid)!].filter(isOwn)
      if (own.length && !isGone) put(withSavedEnds(other, neighbours.get(guid)!))
      for (const one of own) if (blocks.records.has(one)) pairs.push([one, other])
    }
    for (const [guid, other] of pairs) {
      const { guid: otherGuid } = other._meta
      if (!now(guid)!.is_removed) put(fittedTo(now(otherGuid) ?? other, now(guid)!))
      // Where the own block is removed, or its pin has another wire by now, the other loses its end of the old one.
      if (now(otherGuid)) put(fittedTo(now(guid)!, now(otherGuid)!))
    }
    mendWires([...fitted.values()])
  }
