import { messageOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import type { Journal, RevisionTransaction, Step } from '../journal/journal'
import { typesOf } from '../../model/component-blocks'
import type { ActionRecord } from '../../model/records'
import type { Batch } from './asked-blocks'
import type { Edits } from './edits'
import { createMakeBlock, UNKNOWN_COMPONENT, type MakeBlockOptions, type UnstoredAction } from './make-block'
import { notifyRefusal } from './refusal-notice'

export type StoreActionOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'notify' | 'types'> &
  MakeBlockOptions & {
    updateActions: Edits['updateActions']
    journal: Pick<Journal, 'next' | 'record'>
    isConnected(): boolean
  }

/** New blocks that the cluster is making. */
interface Adding {
  readonly batch: Batch
  /** The newest step to undo at the time when they were asked for. */
  readonly after: RevisionTransaction | undefined
  readonly storing: Promise<unknown>
  /** Ends the wait for them. */
  forget(): void
}

type Made = PromiseSettledResult<ActionRecord>

/** So many requests are on their way at the same time. Each makes one block. */
const AT_ONCE = 100
const AGAIN_MS = 500

/** Adds new blocks, as drafts. The canvas shows them as the cluster answered, not as they were sent. */
export function createStoreAction(options: StoreActionOptions) {
  const { askedBlocks, blocks, canEdit, components, journal, notify, state, types } = options
  const { isConnected, isOpen, updateActions } = options
  const makeBlock = createMakeBlock(options)
  const adding = new Set<Adding>()

  /** Puts new blocks on the canvas, unless their broadcasts came first: the operator may have edited them since. */
  function put(made: readonly ActionRecord[]): ActionRecord[] {
    blocks.put(made.filter(({ _meta }) => !blocks.records.has(_meta.guid)))
    return made.map(({ _meta }) => blocks.records.get(_meta.guid)!)
  }

  function show(made: readonly ActionRecord[], step: Step): void {
    // The markup of a block may hold its guid, which it has only now.
    const built = put(made).flatMap((shown) => {
      const block = components.rebuilt(shown)
      return block === shown ? [] : [block]
    })
    if (built.length) updateActions(built, { skipUndo: true })
    // To undo it is to remove them.
    const changes = made.map((block) => ({ before: { ...block, is_removed: true }, after: block }))
    journal.record({ kind: 'create', changes, step })
  }

  function discard(made: readonly ActionRecord[]): void {
    const removed = put(made).map((block) => ({ ...block, is_removed: true }))
    if (removed.length) updateActions(removed, { skipUndo: true })
  }

  function tellFailed(stored: readonly Made[]): void {
    const count = stored.length
    const errors = stored.flatMap((one) => (one.status === 'rejected' ? [one.reason as unknown] : []))
    if (!errors.length) return
    const headline =
      count > 1 ? `${errors.length} of ${count} blocks could not be added` : 'The block could not be added'
    if (messageOf(errors[0]) !== UNKNOWN_COMPONENT) return notifyRefusal(notify, errors[0], headline)
    notify({ text: `${headline}: ${errors.length > 1 ? 'a' : 'its'} component could not be read.`, tone: 'red' })
  }

  /**
   * Answers for each block, in its place, the block or why it wasn't made. Nothing where blocks can't be added at all.
   */
  async function store(
    wanted: readonly UnstoredAction[],
    step: Step,
    batch: Batch,
    count?: (made: number) => void,
  ): Promise<readonly Made[]> {
    const stored: Made[] = []
    const waiting = wanted.entries()
    let done = 0
    async function makeSome(): Promise<void> {
      for (const [index, block] of waiting) {
        if (batch.isUndone) return
        ;[stored[index]] = await Promise.allSettled([makeBlock(block, batch)])
        if (!batch.isUndone) count?.(++done)
      }
    }
    try {
      if (!canEdit() || !state.blueprint) return []
      if (!isConnected()) {
        notify({ text: 'Blocks can only be added with a connection to the cluster.', tone: 'yellow' })
        return []
      }
      const unseen = new Set(wanted.flatMap(typesOf).filter((type) => !types.getAllTypeValues().has(type)))
      if (unseen.size) await types.loadTypesFromCache(unseen).catch(() => {})
      await Promise.all(wanted.slice(0, AT_ONCE).map(makeSome))
      // The timeline shows the blocks of another day: new ones come when it closes.
      while (state.timelineMode && isOpen()) await new Promise((resolve) => setTimeout(resolve, AGAIN_MS))
      const made = stored.flatMap((one) => (one?.status === 'fulfilled' ? one.value : []))
      const standing = made.filter(({ _meta }) => !askedBlocks.isGone(_meta.guid))
      if (batch.isUndone) discard(standing)
      else {
        show(standing, step)
        tellFailed(stored)
      }
      return stored
    } finally {
      askedBlocks.end(batch)
    }
  }

  return {
    /** Adds one block. Rejects when the cluster refuses it, after telling the operator. */
    async storeAction(
      block: UnstoredAction,
      step: Step = { description: 'Created action' },
    ): Promise<ActionRecord | undefined> {
      const [stored] = await store([block], step, askedBlocks.begin([block]))
      if (stored?.status === 'rejected') throw stored.reason
      return stored && blocks.records.get(stored.value._meta.guid)
    },

    /**
     * Adds several blocks. They come onto the canvas together, once the cluster has made all. Answers each in its
     * place, and nothing for one that was refused. `count` hears how many are done.
     */
    async storeActions(
      wanted: readonly UnstoredAction[],
      step: Step,
      count?: (made: number) => void,
    ): Promise<(ActionRecord | undefined)[]> {
      const batch = askedBlocks.begin(wanted)
      const storing = store(wanted, step, batch, count)
      const stored = await new Promise<readonly Made[]>((resolve, reject) => {
        const one = { after: journal.next('undo'), batch, storing, forget: () => resolve([]) }
        adding.add(one)
        storing.then(resolve, reject).finally(() => adding.delete(one))
      })
      return wanted.map((_, index) => {
        const one = stored[index]
        return one?.status === 'fulfilled' ? blocks.records.get(one.value._meta.guid) : undefined
      })
    },

    /**
     * Undoes the newest blocks that are still being made, unless something else was done since. Answers whether it did.
     */
    undoAdding(): boolean {
      const last = [...adding].findLast(({ batch }) => !batch.isUndone)
      if (!last || journal.next('undo') !== last.after) return false
      last.batch.isUndone = true
      last.forget()
      return true
    },

    /** Settles when no block is being made any more, and whoever waited for one has gone on from there. */
    async finishAdding(): Promise<void> {
      while (adding.size) {
        await Promise.allSettled([...adding].map(({ storing }) => storing))
        await new Promise((resolve) => setTimeout(resolve))
      }
    },
  }
}
