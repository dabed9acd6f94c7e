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

/** Blocks that are being made. */
interface Adding {
  readonly batch: Batch
  /** The newest step to undo when they were asked for. */
  readonly after: RevisionTransaction | undefined
  readonly storing: Promise<unknown>
  /** Whoever waits for them needn't any more. */
  forget(): void
}

type Stored = PromiseSettledResult<ActionRecord>

/** The cluster makes each block in a request of its own. So many are on their way at the same time. */
const AT_ONCE = 100
const AGAIN_MS = 500

/** Creates blocks as drafts. The canvas shows them as the cluster answered, not as they were sent. */
export function createStoreAction(options: StoreActionOptions) {
  const { askedBlocks, blocks, canEdit, components, journal, notify, state, types } = options
  const { isConnected, isOpen, updateActions } = options
  const makeBlock = createMakeBlock(options)
  const adding = new Set<Adding>()

  /** Their broadcasts may have come first, and the operator may have gone on from there. */
  function put(made: readonly ActionRecord[]): ActionRecord[] {
    blocks.put(made.filter(({ _meta }) => !blocks.records.has(_meta.guid)))
    return made.map(({ _meta }) => blocks.records.get(_meta.guid)!)
  }

  function show(made: readonly ActionRecord[], step: Step): void {
    // Their markup may name them, and they had no names until now.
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

  function tellFailed(stored: readonly Stored[]): void {
    const count = stored.length
    const errors = stored.flatMap((one) => (one.status === 'rejected' ? [one.reason as unknown] : []))
    if (!errors.length) return
    const headline =
      count > 1 ? `${errors.length} of ${count} blocks could not be added` : 'The block could not be added'
    if (messageOf(errors[0]) !== UNKNOWN_COMPONENT) return notifyRefusal(notify, errors[0], headline)
    notify({ text: `${headline}: ${errors.length > 1 ? 'a' : 'its'} component could not be read.`, tone: 'red' })
  }

  /** Each in its place, or why it isn't there; nothing for who may not edit or has no connection. */
  async function store(
    wanted: readonly UnstoredAction[],
    step: Step,
    batch: Batch,
    count?: (made: number) => void,
  ): Promise<readonly Stored[]> {
    const stored: Stored[] = []
    const waiting = wanted.entries()
    let done = 0
    async function makeSome(): Promise<void> {
      for (const [index, block] of waiting) {
        if (batch.isGivenUp) return
        ;[stored[index]] = await Promise.allSettled([makeBlock(block, batch)])
        if (!batch.isGivenUp) count?.(++done)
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
      // The timeline shows the blocks of another day.
      while (state.timelineMode && isOpen()) await new Promise((resolve) => setTimeout(resolve, AGAIN_MS))
      const made = stored.flatMap((one) => (one?.status === 'fulfilled' ? one.value : []))
      const standing = made.filter(({ _meta }) => !askedBlocks.isGone(_meta.guid))
      if (batch.isGivenUp) discard(standing)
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
    /** Rejects when the cluster refuses, after telling the operator. */
    async storeAction(
      block: UnstoredAction,
      step: Step = { description: 'Created action' },
    ): Promise<ActionRecord | undefined> {
      const [stored] = await store([block], step, askedBlocks.begin([block]))
      if (stored?.status === 'rejected') throw stored.reason
      return stored && blocks.records.get(stored.value._meta.guid)
    },

    /**
     * They come onto the canvas in one moment, once the cluster has made all. Answers each in its place, nothing for one
     * that it refused. `count` hears how many are done.
     */
    async storeActions(
      wanted: readonly UnstoredAction[],
      step: Step,
      count?: (made: number) => void,
    ): Promise<(ActionRecord | undefined)[]> {
      const batch = askedBlocks.begin(wanted)
      const storing = store(wanted, step, batch, count)
      const stored = await new Promise<readonly Stored[]>((resolve, reject) => {
        const one = { after: journal.next('undo'), batch, storing, forget: () => resolve([]) }
        adding.add(one)
        storing.then(resolve, reject).finally(() => adding.delete(one))
      })
      return wanted.map((_, index) => {
        const one = stored[index]
        return one?.status === 'fulfilled' ? blocks.records.get(one.value._meta.guid) : undefined
      })
    },

    /** For undo: takes back what is still being made, where nothing was done since. */
    giveUpAdding(): boolean {
      const last = [...adding].findLast(({ batch }) => !batch.isGivenUp)
      if (!last || journal.next('undo') !== last.after) return false
      last.batch.isGivenUp = true
      last.forget()
      return true
    },

    /** Until nothing is being made any more, and whoever waited for it has gone on from there. */
    async finishAdding(): Promise<void> {
      while (adding.size) {
        await Promise.allSettled([...adding].map(({ storing }) => storing))
        await new Promise((resolve) => setTimeout(resolve))
      }
    },
  }
}
