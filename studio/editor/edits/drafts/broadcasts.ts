import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { Logger } from '#core/events/logger'
import { isObject, textOf } from '#libs/values'
import { shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { diffFields } from '../journal/fields'
import type { Journal } from '../journal/journal'
import type { Lifetime } from '../../ground/lifetime'
import { typesOf } from '../../model/component-blocks'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import type { AskedBlocks } from './asked-blocks'
import type { Authors } from './authors'
import { newsOf, newsOfAlone, newsOfUnheard } from './colleague-news'
import type { ColleagueNews, ForeignChange, News } from './colleague-news'
import type { Edits } from './edits'
import { createFitWires } from './fit-wires'
import type { HeldBlocks } from './held-blocks'
import { joinEdits } from './join-edits'
import { isSameBlock, LATE_MS, type LateWrites } from './late-writes'
import type { ValidationState } from './validation-state'
import type { Writes } from './writes'

export type BroadcastsOptions = Pick<Foundation, 'blocks' | 'cluster' | 'state' | 'types' | 'username'> & {
  validation: ValidationState
  journal: Pick<Journal, 'isAsSaved' | 'savePoint'>
  writes: Pick<
    Writes,
    | 'isOnItsWay'
    | 'isPending'
    | 'isSinceReset'
    | 'noteCoreCopy'
    | 'hearCopy'
    | 'takenBy'
    | 'isDoubtful'
    | 'queueChanges'
    | 'writeOf'
  >
  late: Pick<LateWrites, 'cameAs' | 'note'>
  authors: Pick<Authors, 'hasOwnWork' | 'hasRemoved' | 'noteGivenBack' | 'noteReset'>
  news: Pick<ColleagueNews, 'nameOf' | 'tellAll'>
  updateActions: Edits['updateActions']
  askedBlocks: Pick<AskedBlocks, 'holdBack' | 'noteGone'>
  resetHeldBlocks: HeldBlocks['resetHeldBlocks']
  lifetime: Pick<Lifetime, 'after'>
  /** Somebody else works on this blueprint. */
  changedElsewhere(name: string): void
}

/** A return to a snapshot comes back as a change of the cluster's. */
const OWN_RESTORE_MS = 15_000
const NOTICE_EVERY_MS = 300_000
/** Time for a colleague's window to write its newest state over a late write. */
const SETTLED_MS = 10_000
/** An agent writes under the name of its user, with this behind it. */
const AGENT = / - AI\b/

const log = new Logger('BlueprintView')

interface Change {
  method: unknown
  guid: string
  /** Null where the block is gone. */
  block: ActionRecord | null
  /** Of a definition that has changed. */
  type: string
  typeHash?: string
}

type Show = () => Promise<void>

/** What comes to the canvas once its block types are known. */
interface Taken {
  readonly block: ActionRecord | null
  /** As it was here when a colleague's copy was heard. */
  readonly before: ActionRecord | undefined
  readonly write: number | undefined
  readonly isReset: boolean
}

function readChange(message: unknown, blueprint: string | undefined): Change | null {
  if (!isObject(message) || !isObject(message.data) || !isObject(message.data._meta)) return null
  // The cluster names the user only in what a colleague's window says, and that is no change of a block.
  if ('user_guid' in message) return null
  const { method, data, component_type: type, component_update_hash: hash } = message
  const { guid } = message.data._meta
  // Every window of the cluster hears of every blueprint that it follows.
  if (typeof guid !== 'string' || !blueprint || data.blueprint_guid !== blueprint) return null
  const block = method === 'removed' ? null : readBlock(data)
  return { method, guid, block, type: textOf(type) || (block?.type ?? ''), typeHash: textOf(hash) || undefined }
}

/** What others, and the cluster itself, do to the blocks on this canvas. */
export function createBroadcasts(options: BroadcastsOptions) {
  const { blocks, cluster, state, types, username, validation, writes, authors, news, changedElsewhere } = options
  const { askedBlocks, journal, late, lifetime, resetHeldBlocks, updateActions } = options
  const fitWires = createFitWires(options)
  const aiActivity = shallowRef<{ readonly user: string; readonly lastSeen: number } | null>(null)
  /** Late echoes still carry the name of a connection that is gone. */
  const ownIds = new Set<unknown>()
  /** Windows of the operator that are gone, and whose edits this one has taken over. */
  const goneIds = new Set<unknown>()
  /** Connections of colleagues that are gone, and the blocks as they were then. What comes from there was sent before. */
  const left = new Map<unknown, ReadonlyMap<string, ActionRecord>>()
  let ownRestoreUntil = 0
  /** While this window had no connection others may have left unheard. */
  let unsureUntil = 0
  let lastChangeNoticeAt = -Infinity
  /** One after another: a change may wait for its block type, and the next may be of the same block. */
  let turn = Promise.resolve()

  const isOwnSender = (sender: unknown): boolean =>
    sender === cluster.websocket_id || ownIds.has(sender) || goneIds.has(sender)

  function noteAuthor(user: string | undefined, isForeign: boolean): void {
    if (user && AGENT.test(user)) aiActivity.value = { user, lastSeen: Date.now() }
    if (!isForeign || Date.now() - lastChangeNoticeAt <= NOTICE_EVERY_MS) return
    lastChangeNoticeAt = Date.now()
    changedElsewhere(user || 'a teammate')
  }

  /** What was done here is on the canvas already, which may be ahead of it. */
  function isKnown({ method, guid, block }: Change, sender: unknown): boolean {
    const shown = blocks.records.get(guid)
    const isReset = method === 'undo' || method === 'removed'
    // Edited since the reset was asked for.
    if (shown && isReset && !state.timelineMode && writes.isSinceReset(guid)) {
      writes.queueChanges([{ before: block ?? shown, after: shown }])
      return true
    }
    // Given up before the block was removed, and its removal saved.
    if (!shown && block && authors.hasRemoved(guid) && late.cameAs(block)) {
      writes.queueChanges([{ before: block, after: { ...block, is_removed: true } }])
      return true
    }
    if (!shown || !block || (method !== 'updated' && method !== 'created')) return false
    const isGone = goneIds.has(sender)
    // Sent by this window, but from a canvas that it has left meanwhile.
    if (!isGone && writes.writeOf(guid) === undefined) return false
    // A write that was given up came after all, and later than the one that took its place.
    const isOther = !state.timelineMode && diffFields(shown, block).length > 0
    if (isGone && writes.isPending(guid)) late.note(block, shown)
    else if (isOther && (isGone || writes.isDoubtful(block))) writes.queueChanges([{ before: block, after: shown }])
    return true
  }

  /** What is ahead of the cluster here will be its newest, and so it stays. */
  function isAhead({ guid, block }: Change, isTheirs: boolean): boolean {
    return writes.isOnItsWay(guid) || (isTheirs && block !== null && validation.held.has(guid))
  }

  /** Whose edit a colleague's window replaces, that window says. One that is gone says nothing. */
  function tellOfLate(about: ForeignChange, shown: ActionRecord, copy: ActionRecord): void {
    const { guid } = copy._meta
    lifetime.after(SETTLED_MS, () => {
      const now = blocks.records.get(guid)
      if (now && isSameBlock(now, copy)) news.tellAll(new Map([[guid, newsOfAlone(about, shown, copy)]]))
    })
  }

  /** A colleague's copy with what was done to the block here since `before`, which they hadn't heard of. */
  function withOwnSince(before: ActionRecord | undefined, copy: ActionRecord | null): ActionRecord[] {
    const shown = copy && blocks.records.get(copy._meta.guid)
    return before && shown && !state.timelineMode ? [joinEdits(before, shown, copy)] : []
  }

  /** At once, while it is known which edits here are newer. Answers what then shows it on the canvas. */
  function hear(messages: unknown[], sender: unknown): Show {
    const isSystem = sender === 'system'
    const isOwn = isOwnSender(sender)
    const isTheirs = !isOwn && !(isSystem && Date.now() < ownRestoreUntil)
    const taken = new Map<string, Taken>()
    const kinds = new Map<string, string | undefined>()
    const heard = new Map<string, News | null>()
    for (const message of messages) {
      const change = readChange(message, state.blueprint?._meta.guid)
      if (!change) continue
      const { method, guid, block, type, typeHash } = change
      noteAuthor(block?.modified_user, !isOwn && !isSystem)
      if (method !== 'component-updated') {
        if ((isOwn && isKnown(change, sender)) || !(block || method === 'removed')) continue
        const shown = blocks.records.get(guid)
        // What a reset leaves is as the cluster has it, whoever asked for it.
        const author = isSystem || method === 'undo' ? undefined : sender
        if (method === 'removed') askedBlocks.noteGone(guid)
        if (!shown && block && isOwn && method === 'created' && askedBlocks.holdBack(block)) continue
        if (isAhead(change, isTheirs)) {
          // It goes whole, and so takes in what others did to the same block.
          if (!block || isOwn) continue
          heard.set(guid, writes.noteCoreCopy(block, author))
          continue
        }
        const known = { hasOwnWork: authors.hasOwnWork(guid), saved: journal.savePoint.savedCopy(guid) }
        const about = { method, isSystem, username: username(), ...known }
        if (shown && block && left.has(sender)) tellOfLate(about, shown, block)
        if (shown && isTheirs && !state.timelineMode) heard.set(guid, newsOf(about, shown, block))
        // An edit of the moment in which its removal was saved.
        else if (block && isTheirs && !isSystem && authors.hasRemoved(guid))
          heard.set(guid, { kind: 'stays', who: block.modified_user, name: news.nameOf(block) })
        if (block && !isOwn && !state.timelineMode) writes.hearCopy(block, shown, author)
        const before = isOwn || author === undefined ? undefined : shown
        taken.set(guid, { block, before, write: writes.writeOf(guid), isReset: method === 'undo' })
      }
      for (const needed of block ? typesOf(block) : []) if (!kinds.has(needed)) kinds.set(needed, undefined)
      if (type && (typeHash || !kinds.has(type))) kinds.set(type, typeHash)
    }

    news.tellAll(heard)
    if (isSystem && !isTheirs) void resetHeldBlocks()
    return async () => {
      await Promise.all([...kinds].map(([type, hash]) => types.getType(type, hash)))
      show(taken, sender)
    }
  }

  function show(taken: ReadonlyMap<string, Taken>, sender: unknown): void {
    const isSystem = sender === 'system'
    const isOwn = isOwnSender(sender)
    // What has been changed here meanwhile is newer.
    const isEdited = ([guid, { write }]: [string, Taken]) => writes.isOnItsWay(guid) || writes.writeOf(guid) !== write
    const [edited, current] = [[...taken].filter(isEdited), [...taken].filter((one) => !isEdited(one))]
    const isOwnWork = ([guid]: [string, Taken]) => blocks.records.get(guid)?.modified_user === username()
    const joined = [
      ...edited.flatMap(([, { before, block }]) => withOwnSince(before, block)),
      // A late write: its author is gone, and won't put back what it takes.
      ...current.filter(isOwnWork).flatMap(([guid, { block }]) => withOwnSince(left.get(sender)?.get(guid), block)),
    ]
    blocks.put(current.flatMap(([, { block }]) => block ?? []))
    const isNews = (block: ActionRecord) => !isSameBlock(block, blocks.records.get(block._meta.guid)!)
    updateActions(joined.filter(isNews), { skipUndo: true })
    if (left.has(sender) || Date.now() < unsureUntil) putBackFrom(sender)
    const gone = current.flatMap(([guid, { block }]) => (block ? [] : (blocks.records.get(guid) ?? [])))
    blocks.remove(gone.map(({ _meta }) => _meta.guid))
    const reset = current.flatMap(([, { block, isReset }]) => (block && isReset ? block : []))
    reset.forEach(authors.noteReset)
    // No window wrote it, and no agent signs with the operator's own name.
    for (const [, { block }] of current)
      if (isSystem && block?.modified_user === username()) authors.noteGivenBack(block)
    const parted = gone.map((block) => ({ ...block, in_pins: [], out_pins: [] }))
    if (!state.timelineMode) fitWires([...parted, ...reset], isOwn)
  }

  /** Whoever sent a write before hearing of an edit from here puts that back, unless they are gone. */
  function putBackFrom(sender: unknown): void {
    if (state.timelineMode) return
    const taken = writes.takenBy(sender).filter(({ _meta }) => !writes.isPending(_meta.guid))
    updateActions(taken, { skipUndo: true })
  }

  function take(changes: unknown[], sender: unknown): Promise<void> {
    const hearNow = () => hear(changes, sender)
    // Without the blocks nothing could be said of it yet.
    const heard = state.isLoading ? turn.then(hearNow) : new Promise<Show>((resolve) => resolve(hearNow()))
    turn = Promise.all([heard, turn])
      .then(([showHeard]) => showHeard())
      .catch((error) => log.error('Could not take a change:', error))
    return turn
  }

  return {
    aiActivity,
    broadcastUnsaved: ({ message, websocket_id }: BroadcastMessage) => take([message], websocket_id),
    broadcastUnsavedBulk: ({ message, websocket_id }: BroadcastMessage) =>
      take(Array.isArray(message) ? message : [], websocket_id),

    broadcastLeft({ websocket_id }: BroadcastMessage): void {
      left.set(websocket_id, new Map(blocks.records))
      lifetime.after(LATE_MS, () => left.delete(websocket_id))
      putBackFrom(websocket_id)
    },
    broadcastJoined: ({ websocket_id }: BroadcastMessage): void => void left.delete(websocket_id),

    /**
     * The blocks are read again: what happened since the connection went is told now. What has changed on the canvas
     * since they were `asked` for is newer.
     */
    noteRead(rows: readonly unknown[], asked: ReadonlyMap<string, ActionRecord>): void {
      if (state.isLoading || state.servingFromCache || state.timelineMode) return
      const fresh = new Map(rows.flatMap((row) => readBlock(row) ?? []).map((block) => [block._meta.guid, block]))
      const isOwn = (guid: string) => authors.hasOwnWork(guid) && !writes.isPending(guid)
      const own = [...blocks.records].filter(([guid, shown]) => asked.get(guid) === shown && isOwn(guid))
      news.tellAll(
        new Map(
          own.map(([guid, shown]) => {
            const next = fresh.get(guid)
            return [guid, newsOfUnheard(shown, next, next !== undefined && journal.isAsSaved(next))]
          }),
        ),
      )
    },

    /** An earlier editor of this window may have sent under the name that the window still has. */
    noteGone(sender: string): void {
      if (sender !== cluster.websocket_id && !ownIds.has(sender)) goneIds.add(sender)
    },

    noteSocket(previous: unknown): void {
      if (!previous) return
      ownIds.add(previous)
      unsureUntil = Date.now() + SETTLED_MS
    },

    /** The operator returns to a snapshot, and knows what that costs. */
    noteOwnRestore(): void {
      ownRestoreUntil = Date.now() + OWN_RESTORE_MS
    },
  }
}
