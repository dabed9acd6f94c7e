import type { Foundation } from '../foundation'
import { diffFields } from '../journal/fields'
import type { ActionRecord } from '../model/records'
import type { Edits } from './edits'
import type { Writes } from './writes'

export type AskedBlocksOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'state' | 'username'> & {
  updateActions: Edits['updateActions']
  writes: Pick<Writes, 'isPending' | 'writeOf'>
}

/** New blocks that come onto the canvas in the same moment. */
export interface Batch {
  /** What was on the canvas before. */
  readonly known: ReadonlySet<string>
  readonly isOfMany: boolean
  readonly asked: AskedBlock[]
  /** The operator has taken it back. */
  isGivenUp: boolean
}

/** A new block that the cluster was asked for. */
export interface AskedBlock {
  readonly body: Partial<ActionRecord>
  readonly known: ReadonlySet<string>
  /** So many requests got no answer: the cluster may still carry out each of them. */
  unanswered: number
}

/** Which blocks came of which request, so that one that was asked for twice stands once. */
export function createAskedBlocks({ blocks, canEdit, state, username, updateActions, writes }: AskedBlocksOptions) {
  /** Their requests are on their way. */
  const open = new Set<Batch>()
  /** Heard of before the others of their batch were there. */
  const early = new Map<string, ActionRecord>()
  /** Reset before their batch was there. */
  const gone = new Set<string>()
  const doubtful = new Set<AskedBlock>()
  /** What was asked for and is there. */
  const taken = new Set<string>()

  const isEdited = ({ _meta: { guid } }: ActionRecord) => writes.writeOf(guid) !== undefined || writes.isPending(guid)

  /** New blocks of the operator that nobody has taken. */
  const untaken = (all: Iterable<ActionRecord>): ActionRecord[] =>
    [...all].filter(
      ({ _meta: { guid }, ...block }) =>
        block.is_created && !block.is_removed && block.modified_user === username() && !taken.has(guid),
    )

  /** What may have come of it, the likeliest first. */
  function madeOf({ body, known }: AskedBlock, candidates: readonly ActionRecord[]): ActionRecord[] {
    const isAlike = ({ type, position }: ActionRecord) =>
      type === body.type && String(position) === String(body.position)
    const distance = (block: ActionRecord) => diffFields(body, block).length
    return candidates
      .filter((block) => !known.has(block._meta.guid) && !taken.has(block._meta.guid) && isAlike(block))
      .toSorted((one, other) => distance(one) - distance(other))
  }

  /** A block that comes after the one that took its place stands exactly under it, where nobody sees it. */
  function removeLate(): void {
    if (!doubtful.size || open.size || state.timelineMode || !canEdit()) return
    const candidates = new Set(untaken(blocks.records.values()).filter((block) => !isEdited(block)))
    const late = [...doubtful].flatMap((asked) => {
      const made = candidates.size ? madeOf(asked, [...candidates]).slice(0, asked.unanswered) : []
      for (const block of made) candidates.delete(block)
      return made.map((block) => ({ asked, block }))
    })
    if (
      !updateActions(
        late.map(({ block }) => ({ ...block, is_removed: true })),
        { skipUndo: true },
      )
    )
      return
    for (const { asked } of late) if (!--asked.unanswered) doubtful.delete(asked)
  }

  const isAskingMany = () => [...open].some(({ isOfMany }) => isOfMany)

  /** Those that belong to no batch after all. */
  function showEarly(): void {
    const left = [...early.values()].filter(({ _meta }) => !taken.has(_meta.guid) && !blocks.records.has(_meta.guid))
    early.clear()
    blocks.put(left)
  }

  const stopFollowing = blocks.onChange((changes) => {
    // Once everybody has heard of the block itself.
    if (doubtful.size && changes.some(({ before, after }) => !before && after)) queueMicrotask(removeLate)
  })

  return {
    isAsking: (): boolean => open.size > 0,
    isAskingMany,

    begin(isOfMany: boolean): Batch {
      const batch = { known: new Set(blocks.records.keys()), isOfMany, asked: [], isGivenUp: false }
      open.add(batch)
      return batch
    },

    ask({ known, asked: all }: Batch, body: Partial<ActionRecord>): AskedBlock {
      const asked = { body, known, unanswered: 0 }
      all.push(asked)
      return asked
    },

    /** Whether a new block of this window isn't shown yet, as others come with it. */
    holdBack(block: ActionRecord): boolean {
      if (isAskingMany()) early.set(block._meta.guid, block)
      return isAskingMany()
    },
    noteGone(guid: string): void {
      early.delete(guid)
      if (open.size) gone.add(guid)
    },
    isGone: (guid: string): boolean => gone.has(guid),

    /** Of the blocks that the cluster has: the one that was asked for, if it was made. */
    findIn(asked: AskedBlock, stored: readonly ActionRecord[]): ActionRecord | undefined {
      const [found] = madeOf(asked, stored)
      if (!found) return undefined
      asked.unanswered--
      taken.add(found._meta.guid)
      return found
    },

    /** Answers the block that stands for it: an earlier one, where the operator has gone on with that meanwhile. */
    take(asked: AskedBlock, answered: ActionRecord): ActionRecord {
      const earlier = asked.unanswered ? madeOf(asked, untaken(blocks.records.values())).find(isEdited) : undefined
      const block = earlier ?? answered
      taken.add(block._meta.guid)
      return block
    },

    end(batch: Batch): void {
      open.delete(batch)
      for (const asked of batch.asked) if (asked.unanswered) doubtful.add(asked)
      if (!open.size) gone.clear()
      if (!isAskingMany()) showEarly()
      removeLate()
    },

    dispose: stopFollowing,
  }
}

export type AskedBlocks = ReturnType<typeof createAskedBlocks>
