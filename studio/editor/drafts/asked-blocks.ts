import type { Foundation } from '../foundation'
import { diffFields } from '../journal/fields'
import { readBlock } from '../model/read-block'
import type { ActionRecord } from '../model/records'
import type { Edits } from './edits'
import type { Writes } from './writes'

export type AskedBlocksOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'state' | 'username'> & {
  updateActions: Edits['updateActions']
  writes: Pick<Writes, 'isPending' | 'writeOf'>
}

/** A new block that the cluster was asked for. */
export interface AskedBlock {
  readonly body: Partial<ActionRecord>
  /** What was on the canvas before. */
  readonly known: ReadonlySet<string>
  /** So many requests got no answer: the cluster may still carry out each of them. */
  unanswered: number
}

/** Which blocks came of which request, so that one that was asked for twice stands once. */
export function createAskedBlocks({ blocks, canEdit, state, username, updateActions, writes }: AskedBlocksOptions) {
  /** Their requests are on their way. */
  const open = new Set<AskedBlock>()
  const doubtful = new Set<AskedBlock>()
  /** What was asked for and is there. */
  const taken = new Set<string>()

  const isEdited = ({ _meta: { guid } }: ActionRecord) => writes.writeOf(guid) !== undefined || writes.isPending(guid)

  /** What may have come of it and nobody has taken, the likeliest first. */
  function madeOf({ body, known }: AskedBlock, candidates: Iterable<ActionRecord>): ActionRecord[] {
    const isMade = ({ _meta: { guid }, ...block }: ActionRecord) =>
      block.is_created &&
      !block.is_removed &&
      block.modified_user === username() &&
      !known.has(guid) &&
      !taken.has(guid)
    const isAlike = ({ type, position }: ActionRecord) =>
      type === body.type && String(position) === String(body.position)
    const distance = (block: ActionRecord) => diffFields(body, block).length
    return [...candidates]
      .filter((block) => isMade(block) && isAlike(block))
      .toSorted((one, other) => distance(one) - distance(other))
  }

  /** A block that comes after the one that took its place stands exactly under it, where nobody sees it. */
  function removeLate(): void {
    if (open.size || state.timelineMode || !canEdit()) return
    for (const asked of doubtful) {
      const late = madeOf(asked, blocks.records.values()).filter((block) => !isEdited(block))
      const removed = late.slice(0, asked.unanswered).map((block) => ({ ...block, is_removed: true }))
      if (updateActions(removed, { skipUndo: true })) asked.unanswered -= removed.length
      if (!asked.unanswered) doubtful.delete(asked)
    }
  }

  const stopFollowing = blocks.onChange((changes) => {
    // Once everybody has heard of the block itself.
    if (doubtful.size && changes.some(({ before, after }) => !before && after)) queueMicrotask(removeLate)
  })

  return {
    isAsking: (): boolean => open.size > 0,

    begin(body: Partial<ActionRecord>): AskedBlock {
      const asked = { body, known: new Set(blocks.records.keys()), unanswered: 0 }
      open.add(asked)
      return asked
    },

    /** Of the blocks that the cluster has: the one that was asked for, if it was made. */
    findIn(asked: AskedBlock, rows: readonly unknown[]): ActionRecord | undefined {
      const [found] = madeOf(
        asked,
        rows.flatMap((row) => readBlock(row) ?? []),
      )
      if (!found) return undefined
      asked.unanswered--
      taken.add(found._meta.guid)
      return found
    },

    /** Answers the block that stands for it: an earlier one, where the operator has gone on with that meanwhile. */
    take(asked: AskedBlock, answered: ActionRecord): ActionRecord {
      const earlier = asked.unanswered ? madeOf(asked, blocks.records.values()).find(isEdited) : undefined
      const block = earlier ?? answered
      taken.add(block._meta.guid)
      return block
    },

    end(asked: AskedBlock): void {
      open.delete(asked)
      if (asked.unanswered) doubtful.add(asked)
      removeLate()
    },

    dispose: stopFollowing,
  }
}
