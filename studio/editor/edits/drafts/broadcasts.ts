import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { Logger } from '#core/events/logger'
import { isObject } from '#libs/values'
import { shallowRef } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { isIn, isSameValue, isSameWork, type FieldChange } from '../journal/fields'
import type { Journal } from '../journal/journal'
import type { Lifetime } from '#core/events/lifetime'
import { typesOf } from '../../model/component-blocks'
import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import { wiredGuids } from '../../model/wires'
import type { AskedBlocks } from './asked-blocks'
import type { Authors } from './authors'
import { newsOf, newsOfAlone, newsOfSaved, newsOfUnheard } from './colleague-news'
import type { ColleagueNews, ForeignChange, News } from './colleague-news'
import type { Contributors } from './contributors'
import type { Edits } from './edits'
import { createFitWires } from './fit-wires'
import type { Base, Shown, Source, Theirs } from './glossary'
import { createHeardCases, readChange, type HeardChange } from './heard-changes'
import type { HalfWires } from './half-wires'
import type { HeldBlocks } from './held-blocks'
import { joinEdits, setValues } from './join-edits'
import { isSameBlock, LATE_MS, type LateWrites } from './late-writes'
import type { LeftWork } from './left-work'
import type { LostTexts } from './lost-texts'
import type { MendWires } from './mend-wires'
import { SETTLED_MS, type PutOff } from './put-off'
import { createOwnRestore } from './own-restore'
import type { ReturnedWork } from './returned-work'
import type { WithSavedEnds } from './saved-ends'
import type { ToldEdits } from './told-edits'
import type { Writes } from './writes'

export type BroadcastsOptions = Pick<
  Foundation,
  'blocks' | 'cluster' | 'components' | 'isReadOnly' | 'mayEdit' | 'state' | 'types' | 'username'
> & {
  journal: Pick<Journal, 'isAsSaved' | 'savePoint'>
  writes: Pick<
    Writes,
    | 'hearCopy'
    | 'isOnItsWay'
    | 'isPending'
    | 'isSinceReset'
    | 'joinPending'
    | 'lostTo'
    | 'newest'
    | 'noteGone'
    | 'noteLate'
    | 'noteRemoved'
    | 'noteTold'
    | 'queueChanges'
    | 'stateOf'
    | 'storedCopy'
    | 'whenJoined'
    | 'writeOf'
    | 'writeOverLate'
  >
  late: Pick<LateWrites, 'copiesOf' | 'giveUp' | 'hasSent' | 'noteCome'>
  authors: Pick<
    Authors,
    | 'authorOf'
    | 'beforeRemoval'
    | 'hasOnlyRemoved'
    | 'hasOnlyWired'
    | 'hasRemoved'
    | 'hasSet'
    | 'setSince'
    | 'noteReset'
  >
  contributors: Pick<Contributors, 'hasOwnWork' | 'noteGivenBack'>
  news: Pick<ColleagueNews, 'explain' | 'nameOf' | 'tellAll' | 'tellSaved'>
  putOff: Pick<PutOff, 'onceSettled' | 'onceToday' | 'tellAll'>
  returned: Pick<ReturnedWork, 'isShown'>
  left: Pick<LeftWork, 'hasSet'>
  lostTexts: Pick<LostTexts, 'hasSet'>
  toldEdits: Pick<ToldEdits, 'hear' | 'isWorkOn' | 'isWritten' | 'noteBack' | 'noteEnded'>
  updateActions: Edits['updateActions']
  signed: Edits['signed']
  mendWires: MendWires
  withSavedEnds: WithSavedEnds
  halfWires: Pick<HalfWires, 'look'>
  askedBlocks: Pick<AskedBlocks, 'isAskingMany' | 'noteGone' | 'putOff'>
  resetHeldBlocks: HeldBlocks['resetHeldBlocks']
  lifetime: Pick<Lifetime, 'after'>
  /** Tells the operator that somebody else works on this blueprint. */
  changedElsewhere(name: string): void
}

const NOTICE_EVERY_MS = 300_000
/** An agent signs with the name of its user and this. */
const AGENT = / - AI\b/

const log = new Logger('BlueprintView')

type Show = () => Promise<void>

/** A change that comes to the canvas once its block types are known. */
interface Arrival {
  /** Null where the block is gone. */
  readonly block: ActionRecord | null
  /** What the canvas showed when a colleague's change was heard. An edit made since then was made on this. */
  readonly before: Base | undefined
  /** The newest write of the block at that time. */
  readonly write: number | undefined
}

/** Takes in what others, and the cluster itself, do to the blocks on this canvas. */
export function createBroadcasts(options: BroadcastsOptions) {
  const { blocks, cluster, components, state, types, username, writes, authors, contributors, news, changedElsewhere } =
    options
  const { askedBlocks, journal, late, lifetime, mayEdit, putOff, resetHeldBlocks, returned, toldEdits, updateActions } =
    options
  const { halfWires, left, lostTexts, withSavedEnds } = options
  const { onceSettled, onceToday } = putOff
  const restore = createOwnRestore({ ...options, isStillShown })
  const caseOf = createHeardCases({ ...options, isSinceRestore: restore.isSince })
  const fitWires = createFitWires(options)
  const aiActivity = shallowRef<{ readonly user: string; readonly lastSeen: number } | null>(null)
  /** Connections that this window had before: what it sent by them may still come back. */
  const earlierIds = new Set<unknown>()
  /** Connections of earlier pages whose edits this one has taken over. */
  const earlierPages = new Set<unknown>()
  /**
   * Connections of colleagues that have ended, with the blocks as the cluster had them. What still comes from there is
   * late.
   */
  const ended = new Map<unknown, ReadonlyMap<string, ActionRecord>>()
  /** The canvas as it was when the connection was lost, without what is known to be still like that. */
  let behind: ReadonlyMap<string, Shown> = new Map()
  /**
   * Copies over which edits from here were put back, by block. If the same comes again, its window puts that back too:
   * the first to notice gives in, or both would go on for good.
   */
  const writtenOver = new Map<string, Theirs>()
  /** Copies of which the operator has heard that their work in them is lost: a second reading may find the same. */
  const toldOf = new WeakSet<Shown>()
  /** Late writes that have cost the operator something, by block, until the cluster has another copy of it. */
  const lostToLate = new Map<string, Theirs>()
  /** Until then other connections may have ended unheard, as this window had none itself. */
  let unsureUntil = 0
  let lastChangeNoticeAt = -Infinity
  /** Changes come to the canvas in their order, though each may wait for a block type. */
  let turn = Promise.resolve()

  function sourceOf(sender: unknown): Source {
    if (earlierPages.has(sender)) return 'earlier page'
    if (sender === cluster.websocket_id || earlierIds.has(sender)) return 'here'
    return sender === 'system' ? 'cluster' : 'colleague'
  }
  const isFromHere = (source: Source) => source === 'here' || source === 'earlier page'
  const isFromCluster = (source: Source) => source === 'cluster' || source === 'own restore'

  function noteAuthor(user: string | undefined, source: Source): void {
    if (user && AGENT.test(user)) aiActivity.value = { user, lastSeen: Date.now() }
    if (source !== 'colleague' || Date.now() - lastChangeNoticeAt <= NOTICE_EVERY_MS) return
    lastChangeNoticeAt = Date.now()
    changedElsewhere(user || 'a teammate')
  }

  /** Writes the canvas over what the cluster has: the block as it is shown, or its removal. */
  function writeOver({ guid, block }: HeardChange, write = writes.queueChanges): void {
    const shown = blocks.records.get(guid)
    const before = block ?? shown
    if (!before) return
    if (!block) journal.savePoint.forget(guid)
    // The cluster signs what is written from here, also where the newest edit was a colleague's.
    const after = shown && options.signed(block ? shown : { ...shown, is_created: true })
    if (after) blocks.put([after])
    write([{ before, after: after ?? { ...before, is_removed: true } }])
  }

  const knownOf = (guid: string) => ({
    isOwn: (value: FieldChange) => [authors, left, lostTexts].some(({ hasSet }) => hasSet(guid, value)),
    saved: journal.savePoint.savedCopy(guid),
    standing: authors.beforeRemoval(guid),
    username: username(),
  })
  /** To have removed a block that stands again is no work in it. What was set before, and done again, is. */
  function hasOwnWork(guid: string): boolean {
    if (!contributors.hasOwnWork(guid)) return false
    const [saved, shown] = [journal.savePoint.savedCopy(guid), blocks.records.get(guid)]
    return !authors.hasOnlyRemoved(guid) || (!!saved && !!shown && authors.setSince(saved, shown).length > 0)
  }
  /** The same for a block that is about to take in what others did: that may end the draft, and with it what is known. */
  function knownBefore(shown: Shown) {
    const known = knownOf(shown._meta.guid)
    const own = setValues(undefined, shown).filter(known.isOwn)
    const isOwn = ({ key, newValue }: FieldChange) =>
      own.some((value) => value.key === key && isSameValue(value.newValue, newValue))
    return { ...known, isOwn }
  }
  const foreignChange = ({ method, guid }: HeardChange, source: Source): ForeignChange => ({
    method,
    isSystem: isFromCluster(source),
    hasOwnWork: hasOwnWork(guid),
    isBehind: blocks.records.get(guid) === behind.get(guid),
    ...knownOf(guid),
  })

  /** Whether the operator's work in a block outlives its reset, as wires do that are saved at their other end. */
  function isSpared(shown: Shown, reset: Theirs): boolean {
    if (!authors.hasOnlyWired(shown._meta.guid)) return false
    const left = withSavedEnds(reset, wiredGuids(shown))
    const [before, after] = [shown, left].map(({ in_pins, out_pins }) => [...in_pins, ...out_pins])
    return before!.length === after!.length && before!.every((entry) => isIn(after!, entry))
  }

  /** Against this device's old copy nothing can be told. What is lost since then is told when the blocks are there. */
  const canBeNews = (source: Source) => (source === 'colleague' || source === 'cluster') && !state.servingFromCache

  /** What the operator has to hear of a change that comes to the canvas. */
  function newsOfShown(change: HeardChange, source: Source): News | null {
    const { guid, block } = change
    if (!canBeNews(source)) return null
    const shown = blocks.records.get(guid)
    if (change.method === 'undo' && shown && block && isSpared(shown, block)) return null
    // The canvas may show edits that a colleague is about to write back, and places that the cluster has found itself.
    const isShown = writes.isPending(guid) || (shown && block && isSameWork(shown, block))
    const stored = isShown ? shown : (writes.storedCopy(guid) ?? shown)
    if (stored && shown) {
      const found = newsOf(foreignChange(change, source), stored, block)
      // Of a refused edit the canvas shows the operator's name, though the draft was never theirs.
      return found?.kind === 'reset' ? { ...found, who: writes.storedCopy(guid)?.modified_user ?? found.who } : found
    }
    // A colleague edited the block at the moment in which its removal was saved.
    const isBack = block && source === 'colleague' && authors.hasRemoved(guid)
    return isBack ? { kind: 'stays', who: block.modified_user, name: news.nameOf(block) } : null
  }

  /** A pending edit has taken theirs in, and stays. Of the operator's other work in the block they hear what is lost. */
  function newsOfRest(theirs: Theirs, newsOfNext: (next: Theirs) => News | null): News | null {
    const joined = blocks.records.get(theirs._meta.guid)
    const found = joined && newsOfNext({ ...joined, modified_user: theirs.modified_user })
    return found?.was ? { ...found, isRest: true } : null
  }

  function joinPending(change: HeardChange, source: Source, writer: unknown): News | null {
    const { guid } = change
    const block = change.block!
    const [shown, stored] = [blocks.records.get(guid), writes.storedCopy(guid)]
    const foreign = { ...foreignChange(change, source), ...(shown && knownBefore(shown)) }
    writes.joinPending(block, writer)
    if (!shown || !canBeNews(source)) return null
    const found = newsOfRest(block, (next) => newsOf(foreign, shown, next))
    return found?.kind === 'reset' ? { ...found, who: stored?.modified_user } : found
  }

  /** The same for what was read after a lost connection, and comes into the pending edits in a moment. */
  async function tellOfRest(read: ReadonlyMap<string, Theirs>): Promise<void> {
    const pending = [...blocks.records].filter(([guid]) => writes.isPending(guid))
    const shownBefore = pending.map(([guid, shown]) => ({
      guid,
      shown,
      theirs: read.get(guid),
      known: knownBefore(shown),
    }))
    await writes.whenJoined()
    const told = shownBefore.map(({ guid, shown, theirs, known }) => {
      const newsOfNext = (next: Theirs | null) => newsOfUnheard(known, shown, next)
      if (theirs) return [guid, newsOfRest(theirs, newsOfNext)] as const
      const gone = blocks.records.has(guid) ? null : newsOfNext(null)
      return [guid, gone && { ...gone, name: news.nameOf(shown) }] as const
    })
    news.tellAll(told)
  }

  function isStillShown(theirs: Theirs): boolean {
    const shown = blocks.records.get(theirs._meta.guid)
    return shown !== undefined && isSameBlock(shown, theirs)
  }

  /**
   * A window tells whose edits its own replace. One that has ended can't: the operator hears it from here, unless
   * another window has put the edit back by then.
   */
  function tellOfLate(change: HeardChange, source: Source): void {
    const { guid, block } = change
    const shown = blocks.records.get(guid)
    if (!shown || !block) return
    const lost = newsOfAlone(foreignChange(change, source), shown, block)
    if (!lost) return
    lostToLate.set(guid, block)
    onceSettled(() => {
      if (lostToLate.get(guid) === block && isStillShown(block)) news.tellAll([[guid, lost]])
    })
  }

  /** Decides at once, while it is known which edits here are newer. What it answers shows the changes on the canvas. */
  function hear(messages: unknown[], sender: unknown): Show {
    const senderIs = sourceOf(sender)
    const arrivals = new Map<string, Arrival>()
    /** Block types to read first, with the hash of those that have changed. */
    const needed = new Map<string, string | undefined>()
    const told = new Map<string, News | null>()
    /** Those with a pending edit too. */
    const reset: string[] = []
    for (const message of messages) {
      const change = readChange(message, state.blueprint?._meta.guid)
      if (!change) continue
      const { method, guid, block, type, typeHash } = change
      const isOwnRestore = senderIs === 'cluster' && restore.hasChanged(guid)
      const source = isOwnRestore ? 'own restore' : senderIs
      const shown = blocks.records.get(guid)
      // After a reset the block is as the cluster has it, whoever asked for that.
      const writer = isFromCluster(source) || method === 'undo' ? undefined : sender
      noteAuthor(block?.modified_user, source)
      writes.noteTold(guid, block, sender === cluster.websocket_id)
      if (method === 'removed') writes.noteRemoved(guid)
      const heard = caseOf(change, source)
      const lateCopy = lostToLate.get(guid)
      if (lateCopy && (method === 'undo' || !block || !isSameBlock(block, lateCopy))) lostToLate.delete(guid)
      if (method === 'removed' && heard !== 'outdated') askedBlocks.noteGone(guid)
      if (method === 'undo' && (heard === 'joined' || heard === 'shown')) reset.push(guid)
      switch (heard) {
        case 'nothing':
          if (block && source === 'here') writes.noteLate(block)
          continue
        case 'late write':
          late.noteCome(block!)
          writeOver(change, writes.writeOverLate)
          continue
        case 'outdated':
          writeOver(change)
          continue
        case 'in doubt':
          late.giveUp(block!, shown!)
          continue
        case 'early':
          askedBlocks.putOff(block!)
          continue
        case 'joined':
          told.set(guid, joinPending(change, source, writer))
          continue
        case 'shown': {
          // A reset is no write, and is told as what it is.
          if (ended.has(sender) && method !== 'undo') tellOfLate(change, source)
          told.set(guid, newsOfShown(change, source))
          restore.note(guid, shown, isOwnRestore ? block : null)
          // Writes from here are known by their answers, resets are not.
          const isNewCopy = method === 'undo' || !isFromHere(source)
          const seen = block && isNewCopy ? writes.hearCopy(block, shown, writer) : block
          if (seen !== block) onceSettled(() => keepInSight(block!))
          const before = isFromHere(source) || writer === undefined ? undefined : shown
          arrivals.set(guid, { block: seen, before, write: writes.writeOf(guid) })
        }
      }
      for (const name of block ? typesOf(block) : []) if (!needed.has(name)) needed.set(name, undefined)
      if (type && (typeHash || !needed.has(type))) needed.set(type, typeHash)
    }

    putOff.tellAll(told)
    return async () => {
      await Promise.all([...needed].map(([type, hash]) => types.getType(type, hash)))
      show(arrivals, reset, sender)
    }
  }

  /** Their copy with what was edited here since `before`, which they hadn't heard of. */
  function withEditsSince(before: Base | undefined, theirs: Theirs | null): ActionRecord[] {
    const shown = theirs && blocks.records.get(theirs._meta.guid)
    return before && shown ? [joinEdits(before, shown, theirs, toldEdits.isWorkOn)] : []
  }

  function show(arrivals: ReadonlyMap<string, Arrival>, resetGuids: readonly string[], sender: unknown): void {
    const source = sourceOf(sender)
    // The block was edited here while the change waited for its types.
    const isEdited = ([guid, { write }]: [string, Arrival]) => writes.isOnItsWay(guid) || writes.writeOf(guid) !== write
    const [edited, current] = [[...arrivals].filter(isEdited), [...arrivals].filter((one) => !isEdited(one))]
    // Also what has been saved since.
    function isOwnWork([guid]: [string, Arrival]): boolean {
      const shown = blocks.records.get(guid)
      return shown !== undefined && authors.authorOf(shown) === username()
    }
    const joined = edited.flatMap(([, { before, block }]) => withEditsSince(before, block))
    // A late write of a window that has ended: nobody else puts back what it replaces.
    const late = current.filter(isOwnWork).flatMap(([guid, { block }]) => {
      return withEditsSince(ended.get(sender)?.get(guid), block).map((after) => ({ before: block!, after }))
    })
    blocks.put(current.flatMap(([, { block }]) => block ?? []))
    const isNews = (block: ActionRecord) => !isSameBlock(block, blocks.records.get(block._meta.guid)!)
    updateActions(joined.filter(isNews), { skipUndo: true })
    putBack(late.filter(({ after }) => isNews(after)))
    if (ended.has(sender) || Date.now() < unsureUntil) putBackFrom(sender)

    const gone = current.flatMap(([guid, { block }]) => (block ? [] : (blocks.records.get(guid) ?? [])))
    blocks.remove(gone.map(({ _meta }) => _meta.guid))
    writes.noteGone(gone)
    const reset = resetGuids.flatMap((guid) => blocks.records.get(guid) ?? [])
    for (const block of reset) authors.noteReset(block, isFromHere(source))
    // No window wrote it, and agents sign with names of their own: one has given the operator's draft back.
    for (const [, { block }] of current)
      if (isFromCluster(source) && block?.modified_user === username()) contributors.noteGivenBack(block)
    const parted = gone.map((block) => ({ ...block, in_pins: [], out_pins: [] }))
    fitWires([...parted, ...reset], isFromHere(source))
    // Those who have worked on these blocks may have gone, or may not save.
    if ((reset.length || gone.length) && !isFromHere(source)) onceSettled(halfWires.look)
  }

  /** That is no edit: what others do to these blocks meanwhile counts. */
  function putBack(found: readonly { before: Theirs; after: ActionRecord }[]): void {
    // Where their removal stands, it is theirs to save.
    const changes = found.filter(({ before, after }) => !(before.is_removed && after.is_removed))
    if (!changes.length || !mayEdit()) return
    const again = changes.filter(({ before }) => {
      const earlier = writtenOver.get(before._meta.guid)
      return earlier && isSameBlock(earlier, before)
    })
    blocks.put(again.map(({ before }) => before))
    const first = changes.filter((change) => !again.includes(change))
    for (const { before } of first) writtenOver.set(before._meta.guid, before)
    const signed = first.map(({ before, after }) => ({
      before,
      after: options.signed(components.rebuilt(after, before)),
    }))
    blocks.put(signed.map(({ after }) => after))
    writes.writeOverLate(signed)
  }

  /** The canvas still shows an edit that their copy lacks, and their window hasn't written it back. */
  function keepInSight(theirs: Theirs): void {
    const { guid } = theirs._meta
    const shown = blocks.records.get(guid)
    if (shown && writes.storedCopy(guid) === theirs && !writes.isPending(guid))
      putBack([{ before: theirs, after: shown }])
  }

  /** A colleague's window puts back what its writes have replaced unheard. For one that has ended this window does. */
  function putBackFrom(sender: unknown): void {
    putBack(writes.lostTo(sender).filter(({ before }) => !writes.isPending(before._meta.guid)))
  }

  function take(changes: unknown[], sender: unknown): Promise<void> {
    const hearNow = () => hear(changes, sender)
    // Nothing can be decided before the blocks are there.
    const heard = state.isLoading ? turn.then(hearNow) : new Promise<Show>((resolve) => resolve(hearNow()))
    turn = Promise.all([heard, turn])
      .then(([showHeard]) => showHeard())
      .catch((error) => log.error('Could not take a change:', error))
    return turn
  }

  /** Idle windows leave as well, and are still there. */
  function noteBack(sender: unknown): void {
    ended.delete(sender)
    toldEdits.noteBack(sender)
  }

  function noteLeft(sender: unknown): void {
    // This window leaves too while the operator is away, but what it does then is never late.
    if (sourceOf(sender) === 'here') return
    const copies = [...blocks.records].map(([guid, shown]) => [guid, writes.storedCopy(guid) ?? shown] as const)
    ended.set(sender, new Map(copies))
    toldEdits.noteEnded(sender)
    lifetime.after(LATE_MS, () => ended.delete(sender))
    putBackFrom(sender)
  }

  return {
    aiActivity,
    broadcastUnsaved: async ({ message, websocket_id }: BroadcastMessage) =>
      onceToday(() => take([message], websocket_id)),
    broadcastUnsavedBulk: async ({ message, websocket_id }: BroadcastMessage) =>
      onceToday(() => take(Array.isArray(message) ? message : [], websocket_id)),
    broadcastLeft: ({ websocket_id }: BroadcastMessage) => onceToday(() => noteLeft(websocket_id)),
    broadcastJoined: ({ websocket_id }: BroadcastMessage) => onceToday(() => noteBack(websocket_id)),
    /** A window is about to write. That it has joined again may not have been heard. */
    broadcastEdited(item: BroadcastMessage): void {
      toldEdits.hear(item)
      if (isObject(item.message) && !item.message.isLast) onceToday(() => noteBack(item.websocket_id))
    },

    /**
     * Tells what became of the operator's work while there was no connection, now that the blocks are read again. What
     * has changed on the canvas since they were `asked` for is newer.
     */
    tellUnheard(rows: readonly unknown[], asked: ReadonlyMap<string, Shown>): void {
      if (state.isLoading || state.servingFromCache) return
      const read = new Map(rows.flatMap((row) => readBlock(row) ?? []).map((block) => [block._meta.guid, block]))
      const isCurrent = ({ _meta: { guid, update_hash: hash } }: Shown) =>
        hash !== undefined && hash === read.get(guid)?._meta.update_hash
      // The others are behind until the copies that were read come to the canvas.
      behind = new Map([...behind].filter(([, shown]) => !isCurrent(shown)))
      const isNews = ([guid, shown]: [string, Shown]) =>
        asked.get(guid) === shown && !toldOf.has(shown) && !writes.isPending(guid)
      function newsOfRead(guid: string, shown: Shown): News | null {
        const next = read.get(guid) ?? null
        if (contributors.hasOwnWork(guid)) return newsOfUnheard(knownOf(guid), shown, next)
        return behind.get(guid) === shown ? newsOfSaved({ ...knownOf(guid), isBehind: true }, shown, next) : null
      }
      const found = [...blocks.records].filter(isNews).map(([guid, shown]) => [guid, newsOfRead(guid, shown)] as const)
      const lost = found.filter(([, one]) => one)
      for (const [guid] of lost) toldOf.add(asked.get(guid)!)
      void news.explain(lost).then((explained) => {
        // A late write can look like a reset: then the newest edits soon stand there again.
        const mayBeLate = ([guid, { kind }]: (typeof explained)[number]) =>
          kind !== 'restored' && read.has(guid) && toldEdits.isWritten(read.get(guid)!)
        news.tellAll(explained.filter((one) => !mayBeLate(one)))
        const unsure = explained.filter(mayBeLate)
        const isLost = ([guid, { was }]: (typeof explained)[number]) =>
          was ? blocks.records.has(guid) && !returned.isShown(guid, was) : isStillShown(read.get(guid)!)
        // What has been edited here since then stays.
        const asRest = ([guid, one]: (typeof explained)[number]) =>
          [guid, writes.isPending(guid) ? { ...one, isRest: true } : one] as const
        onceSettled(() => news.tellAll(new Map(unsure.filter(isLost).map(asRest))))
      })
      void tellOfRest(read)
    },

    /** This window has taken over the edits of an earlier page, which sent them by this connection. */
    noteEarlierPage(sender: string): void {
      // An earlier canvas of this window may have sent by the connection that it still has.
      if (sender !== cluster.websocket_id && !earlierIds.has(sender)) earlierPages.add(sender)
    },

    /** The connection was lost, and this window has another one. */
    noteSocket(previous: unknown): void {
      if (!previous) return
      earlierIds.add(previous)
      onceToday(() => {
        behind = new Map(blocks.records)
        unsureUntil = Date.now() + SETTLED_MS
      })
    },

    noteOwnRestore: restore.begin,
    noteRestoreEnd(changed: readonly string[] | null): void {
      restore.end(changed)
      // Also blocks in which the return found nothing to change. What was refused since then stays.
      if (changed) void resetHeldBlocks((guid) => !restore.isSince(guid))
    },
  }
}
