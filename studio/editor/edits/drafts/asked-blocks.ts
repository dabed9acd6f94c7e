import type { Foundation } from '../../ground/foundation'
import { diffFields } from '../journal/fields'
import type { ActionRecord } from '../../model/records'
import type { Edits } from './edits'
import type { KeptEdits } from './kept-edits'
import type { Writes } from './writes'

export type AskedBlocksOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'notify' | 'state' | 'username'> & {
  kept: Pick<KeptEdits, 'keepAsked'>
  updateActions: Edits['updateActions']
  writes: Pick<Writes, 'isPending' | 'writeOf'>
}

type Wanted = Pick<Partial<ActionRecord>, 'type' | 'position'>

/** A paste that was cut short, as the page that ended left it behind. */
export interface UnfinishedBatch {
  /** New blocks that were on the canvas before. */
  readonly known: readonly string[]
  readonly wanted: readonly Wanted[]
}

/** New blocks that come onto the canvas together, as in a paste. */
export interface Batch {
  /** Blocks that were on the canvas before. */
  readonly known: ReadonlySet<string>
  readonly isOfMany: boolean
  readonly wanted: readonly Wanted[]
  readonly asked: AskedBlock[]
  /** The operator has undone it while it was being made. */
  isUndone: boolean
}

/** A new block that the cluster was asked to make. */
export interface AskedBlock {
  readonly body: Partial<ActionRecord>
  /** Blocks that were on the canvas before. */
  readonly known: ReadonlySet<string>
  /** So many requests got no answer: the cluster may still carry out each of them. */
  unanswered: number
}

/** So long the cluster may go on making the blocks of a page that has ended. */
const UNFINISHED_MS = 60_000

/** Knows which block came of which request: one without an answer is made again, and the cluster may carry out both. */
export function createAskedBlocks(options: AskedBlocksOptions) {
  const { blocks, canEdit, kept, notify, state, username, updateActions, writes } = options
  /** Batches of which the cluster is still making blocks. */
  const open = new Set<Batch>()
  /** Blocks that were heard of before the others of their batch were there. */
  const early = new Map<string, ActionRecord>()
  /** Blocks that were removed before the others of their batch were there. */
  const gone = new Set<string>()
  /** Blocks that may come a second time. */
  const doubtful = new Set<AskedBlock>()
  /** Blocks that stand for a request. */
  const answers = new Set<string>()

  const isEdited = ({ _meta: { guid } }: ActionRecord) => writes.writeOf(guid) !== undefined || writes.isPending(guid)

  /** New blocks of the operator that stand for no request. */
  const unasked = (all: Iterable<ActionRecord>): ActionRecord[] =>
    [...all].filter(
      ({ _meta: { guid }, ...block }) =>
        block.is_created && !block.is_removed && block.modified_user === username() && !answers.has(guid),
    )

  /** The blocks that may have come of the request, the likeliest first. */
  function madeOf({ body, known }: AskedBlock, candidates: readonly ActionRecord[]): ActionRecord[] {
    const isAlike = ({ type, position }: ActionRecord) =>
      type === body.type && String(position) === String(body.position)
    const distance = (block: ActionRecord) => diffFields(body, block).length
    return candidates
      .filter((block) => !known.has(block._meta.guid) && !answers.has(block._meta.guid) && isAlike(block))
      .toSorted((one, other) => distance(one) - distance(other))
  }

  /** Removes the second block of a request: it stands exactly under the first, where nobody sees it. */
  function removeLate(): void {
    if (!doubtful.size || open.size || state.timelineMode || !canEdit()) return
    const candidates = new Set(unasked(blocks.records.values()).filter((block) => !isEdited(block)))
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

  /**
   * Keeps what is being made on this device: should the page crash now, these blocks would stay without their wires.
   */
  function keepOpen(): void {
    const isNew = (guid: string) => blocks.records.get(guid)?.is_created
    const many = [...open].filter(({ isOfMany }) => isOfMany)
    kept.keepAsked(many.map(({ known, wanted }) => ({ known: [...known].filter(isNew), wanted })))
  }

  const isAskingMany = () => [...open].some(({ isOfMany }) => isOfMany)

  /** Shows blocks that were put off and belong to no batch after all. */
  function showEarly(): void {
    const others = [...early.values()].filter(
      ({ _meta }) => !answers.has(_meta.guid) && !blocks.records.has(_meta.guid),
    )
    early.clear()
    blocks.put(others)
  }

  const stopFollowing = blocks.onChange((changes) => {
    // Later, when everybody has heard of the block itself.
    if (doubtful.size && changes.some(({ before, after }) => !before && after)) queueMicrotask(removeLate)
  })

  return {
    isAsking: (): boolean => open.size > 0,
    isAskingMany,

    begin(blocksToMake: readonly Wanted[]): Batch {
      const wanted = blocksToMake.map(({ type, position }) => ({ type, position }))
      const isOfMany = wanted.length > 1
      const batch = { known: new Set(blocks.records.keys()), isOfMany, wanted, asked: [], isUndone: false }
      open.add(batch)
      if (isOfMany) keepOpen()
      return batch
    },

    ask({ known, asked: all }: Batch, body: Partial<ActionRecord>): AskedBlock {
      const asked = { body, known, unanswered: 0 }
      all.push(asked)
      return asked
    },

    /** A new block of this window is there before the others of its batch: it is shown with them. */
    putOff: (block: ActionRecord): void => void early.set(block._meta.guid, block),
    noteGone(guid: string): void {
      early.delete(guid)
      if (open.size) gone.add(guid)
    },
    isGone: (guid: string): boolean => gone.has(guid),

    /** Finds the block that was asked for among those that the cluster has, if it was made. */
    findIn(asked: AskedBlock, stored: readonly ActionRecord[]): ActionRecord | undefined {
      const [found] = madeOf(asked, stored)
      if (!found) return undefined
      asked.unanswered--
      answers.add(found._meta.guid)
      return found
    },

    /** Answers the block that stands for the request: an earlier one, where the operator has already worked on that. */
    take(asked: AskedBlock, answered: ActionRecord): ActionRecord {
      const earlier = asked.unanswered ? madeOf(asked, unasked(blocks.records.values())).find(isEdited) : undefined
      const block = earlier ?? answered
      answers.add(block._meta.guid)
      return block
    },

    end(batch: Batch): void {
      open.delete(batch)
      if (batch.isOfMany) keepOpen()
      for (const asked of batch.asked) if (asked.unanswered) doubtful.add(asked)
      if (!open.size) gone.clear()
      if (!isAskingMany()) showEarly()
      removeLate()
    },

    /**
     * Removes all blocks of a paste that was cut short, also those still to come: without their wires they are no use.
     */
    takeBack(unfinished: readonly UnfinishedBatch[]): void {
      const asked = unfinished.flatMap(({ known, wanted }) => {
        const all = new Set(known)
        return wanted.map((body) => ({ body, known: all, unanswered: 1 }))
      })
      if (!asked.length) return
      for (const one of asked) doubtful.add(one)
      // After that time the same block at the same place is another one.
      setTimeout(() => asked.forEach((one) => doubtful.delete(one)), UNFINISHED_MS)
      removeLate()
      const text = `Pasting ${asked.length} blocks was cut short, so none of them is here. Paste them again.`
      notify({ text, tone: 'yellow' })
    },

    dispose: stopFollowing,
  }
}

export type AskedBlocks = ReturnType<typeof createAskedBlocks>
