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

/** As a page leaves it behind that is gone before all blocks are there. */
export interface LeftBatch {
  /** New blocks that were there before. */
  readonly known: readonly string[]
  readonly wanted: readonly Wanted[]
}

/** New blocks that come onto the canvas in the same moment. */
export interface Batch {
  /** What was on the canvas before. */
  readonly known: ReadonlySet<string>
  readonly isOfMany: boolean
  readonly wanted: readonly Wanted[]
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

/** So long the cluster may be at work on what a page had asked for when it died. */
const LEFT_MS = 60_000

/** Which blocks came of which request, so that one that was asked for twice stands once. */
export function createAskedBlocks(options: AskedBlocksOptions) {
  const { blocks, canEdit, kept, notify, state, username, updateActions, writes } = options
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

  /** A page that dies now leaves blocks without their wires. */
  function keepOpen(): void {
    const isNew = (guid: string) => blocks.records.get(guid)?.is_created
    const many = [...open].filter(({ isOfMany }) => isOfMany)
    kept.keepAsked(many.map(({ known, wanted }) => ({ known: [...known].filter(isNew), wanted })))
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

    begin(blocksToMake: readonly Wanted[]): Batch {
      const wanted = blocksToMake.map(({ type, position }) => ({ type, position }))
      const isOfMany = wanted.length > 1
      const batch = { known: new Set(blocks.records.keys()), isOfMany, wanted, asked: [], isGivenUp: false }
      open.add(batch)
      if (isOfMany) keepOpen()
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
      if (batch.isOfMany) keepOpen()
      for (const asked of batch.asked) if (asked.unanswered) doubtful.add(asked)
      if (!open.size) gone.clear()
      if (!isAskingMany()) showEarly()
      removeLate()
    },

    /** What there is of them goes, also what is still to come: it has no wires, and the operator can paste it again. */
    takeBack(left: readonly LeftBatch[]): void {
      const asked = left.flatMap(({ known, wanted }) => {
        const all = new Set(known)
        return wanted.map((body) => ({ body, known: all, unanswered: 1 }))
      })
      if (!asked.length) return
      for (const one of asked) doubtful.add(one)
      // Later the same block at the same place is another one.
      setTimeout(() => asked.forEach((one) => doubtful.delete(one)), LEFT_MS)
      removeLate()
      const text = `Pasting ${asked.length} blocks was cut short, so none of them is here. Paste them again.`
      notify({ text, tone: 'yellow' })
    },

    dispose: stopFollowing,
  }
}

export type AskedBlocks = ReturnType<typeof createAskedBlocks>
