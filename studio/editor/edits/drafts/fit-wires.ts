import type { Foundation } from '../../ground/foundation'
import { isSameWork } from '../journal/fields'
import type { ActionRecord } from '../../model/records'
import { fittedTo, wiredGuids, withoutWiresTo } from '../../model/wires'
import type { Edits } from './edits'
import type { WithSavedEnds } from './saved-ends'

export type FitWiresOptions = Pick<Foundation, 'blocks' | 'username'> &
  Pick<Edits, 'updateActions'> & { withSavedEnds: WithSavedEnds }

/**
 * Makes the wires fit again between blocks that were reset or are gone and their neighbours, which stayed as they were.
 * The cluster would refuse every later edit of a block whose wire ends nowhere. Whoever has work in the neighbour does
 * it; where that is nobody, whoever has reset the other block.
 */
export const createFitWires = ({ blocks, username, updateActions, withSavedEnds }: FitWiresOptions) =>
  /** `changed`: what was reset, and what is gone, without its pins. `isOwnDoing`: the operator did it. */
  function fitWires(changed: readonly ActionRecord[], isOwnDoing: boolean): void {
    if (!changed.length) return
    const others = new Map(changed.map((other) => [other._meta.guid, other]))
    function isOwn(guid: string): boolean {
      const block = blocks.records.get(guid)
      return block !== undefined && (block.modified_user ?? (isOwnDoing && username())) === username()
    }
    const pairs: [own: string, other: string][] = []
    for (const other of changed)
      for (const guid of wiredGuids(other)) if (isOwn(guid)) pairs.push([guid, other._meta.guid])
    for (const [guid, block] of blocks.records)
      if (isOwn(guid)) for (const other of wiredGuids(block)) if (others.has(other)) pairs.push([guid, other])

    const fitted = new Map<string, ActionRecord>()
    const now = (guid: string) => fitted.get(guid) ?? blocks.records.get(guid)
    function put(next: ActionRecord): void {
      const { guid } = next._meta
      if (!isSameWork(now(guid)!, next)) fitted.set(guid, next)
    }
    for (const block of isOwnDoing ? changed : []) {
      const missing = wiredGuids(block).filter((guid) => !blocks.records.has(guid))
      if (missing.length) fitted.set(block._meta.guid, withoutWiresTo(new Set(missing), block))
    }
    for (const [guid, other] of pairs) {
      if (now(other)) put(withSavedEnds(now(other)!, now(guid)!))
      if (!now(guid)!.is_removed) put(fittedTo(now(other) ?? others.get(other)!, now(guid)!))
      // Where the own block is removed, or its pin has another wire by now, the other loses its end of the old one.
      if (now(other)) put(fittedTo(now(guid)!, now(other)!))
    }
    updateActions([...fitted.values()], { skipUndo: true })
  }
