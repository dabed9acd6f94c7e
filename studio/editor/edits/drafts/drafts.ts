import { ClusterRest } from '#core/cluster/cluster-rest'
import { ClusterSocket, type BroadcastMessage } from '#core/cluster/cluster-socket'
import { askToLeave } from '#core/dialogs/question'
import { createLifetime } from '#core/events/lifetime'
import { LEAVING, type LeavingReason } from '#libs/leaving'
import { reactive, watch } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { createListeners } from '../../ground/listeners'
import type { Journal } from '../journal/journal'
import { createActivation } from './activation'
import { createAskedBlocks } from './asked-blocks'
import { createAuthors } from './authors'
import { createAwaitedNews } from './awaited-news'
import { createBlueprintInfo } from './blueprint-info'
import { createBroadcasts } from './broadcasts'
import { createChangedElsewhere } from './changed-elsewhere'
import { createColleagueNews } from './colleague-news'
import { createContributors } from './contributors'
import { createContestedPins } from './contested-pins'
import { createEdits } from './edits'
import { createFollowDefinitions } from './follow-definitions'
import { createGivenBack } from './given-back'
import { createHalfWires } from './half-wires'
import { createHeldBlocks } from './held-blocks'
import { createKeptEdits } from './kept-edits'
import { createLateWrites } from './late-writes'
import { createLeftWork } from './left-work'
import { createLostTexts } from './lost-texts'
import { createMendWires } from './mend-wires'
import { createPutBack } from './put-back'
import { createPutOff } from './put-off'
import { createReturnedWork } from './returned-work'
import { createSavedEnds } from './saved-ends'
import { createStoreAction } from './store-action'
import { createToldContributors } from './told-contributors'
import { createToldEdits } from './told-edits'
import { createTypedTexts } from './typed-texts'
import { emptyValidationState, heldGuids, refusedGuids } from './validation-state'
import { createUnreadNews } from './unread-news'
import { createWrites } from './writes'
import type { Shown } from './glossary'

export type DraftsOptions = Foundation & {
  journal: Pick<Journal, 'next' | 'rebase' | 'record' | 'isAsSaved' | 'savePoint'>
}

/**
 * The room between the canvas and the cluster: it keeps the two alike, and knows nothing of how blocks are drawn. The
 * words of its files stand in `glossary.ts`, and whose edit counts in a table of docs/editor.md.
 */
export function createDrafts(options: DraftsOptions) {
  const { blocks, hub, notify, state, userId, username } = options
  const lifetime = createLifetime()
  const [host, user] = [ClusterRest.customHost, userId()]
  /** What one user did is never written in the name of another. */
  const isAtHome = () => ClusterRest.customHost === host && userId() === user
  let isOpen = true
  let isConnected = ClusterSocket.state !== 'closed'

  const validation = reactive(emptyValidationState())
  const kept = createKeptEdits({
    host,
    user,
    username: username(),
    blueprint: () => state.blueprint?._meta.guid,
    sender: () => options.cluster.websocket_id,
  })
  const late = createLateWrites({ state, kept })
  lifetime.own(blocks.onChange(late.follow))
  const contributors = createContributors(options)
  const toldContributors = createToldContributors(options, contributors)
  const authors = createAuthors({ ...options, contributors })
  const returned = createReturnedWork({ ...options, validation })
  lifetime.own(blocks.onChange(returned.follow))
  const unread = createUnreadNews({ ...options, lifetime, returned })
  const news = createColleagueNews({ ...options, validation, returned, unread })
  const putOff = createPutOff({ ...options, lifetime, news, returned })
  const left = createLeftWork({ ...options, authors, contributors, news, unread })
  lifetime.own(blocks.onChange(left.follow))
  const toldEdits = createToldEdits(options, () => isOpen)
  const awaited = createAwaitedNews(news, authors, toldEdits, notify)
  const lostTexts = createLostTexts({ ...options, authors, toldEdits, news, putOff, returned })
  lifetime.own(blocks.onChange(lostTexts.follow))
  const writes = createWrites({
    ...options,
    toldEdits,
    validation,
    kept,
    late,
    left,
    lostTexts,
    authors,
    contributors,
    news: awaited,
    isAtHome,
    isConnected: () => isConnected,
  })
  const edits = createEdits({
    ...options,
    queueChanges: writes.queueChanges,
    authors,
    news: awaited,
    lostTexts,
    toldEdits,
  })
  const { updateActions } = edits
  const givenBack = createGivenBack({ ...options, authors, left, toldEdits, writes, lifetime, signed: edits.signed })
  lifetime.own(blocks.onChange(givenBack.follow))
  const typedTexts = createTypedTexts({ ...options, updateActions, host, user, isOpen: () => isOpen })
  const askedBlocks = createAskedBlocks({ ...options, updateActions, kept, writes })
  const held = createHeldBlocks({ ...options, lostTexts, validation, writes })
  const changedElsewhere = createChangedElsewhere(options)
  const withSavedEnds = createSavedEnds(options)
  const mendWires = createMendWires({ ...options, updateActions })
  const contested = createContestedPins({ ...options, mendWires, withSavedEnds, isOnItsWay: writes.isOnItsWay })
  lifetime.own(contested.dispose)
  const halfWires = createHalfWires({ ...options, mendFound: contested.mendFound })
  const broadcasts = createBroadcasts({
    ...options,
    updateActions,
    mendWires,
    withSavedEnds,
    halfWires,
    left,
    lostTexts,
    toldEdits,
    signed: edits.signed,
    resetHeldBlocks: held.resetHeldBlocks,
    writes,
    late,
    authors,
    contributors,
    news,
    putOff,
    returned,
    changedElsewhere,
    askedBlocks,
    lifetime,
  })
  const activation = createActivation({ ...options, updateActions })
  const storing = createStoreAction({
    ...options,
    updateActions,
    askedBlocks,
    isAtHome,
    isConnected: () => isConnected,
    isOpen: () => isOpen,
  })
  const putBack = createPutBack({
    ...options,
    updateActions,
    tellAll: news.tellAll,
    askedBlocks,
    kept,
    late,
    left,
    lostTexts,
    noteEarlierPage: broadcasts.noteEarlierPage,
    isOpen: () => isOpen,
  })
  const forgetSettled = (_: unknown, before: readonly string[]) =>
    kept.forget(before.filter((guid) => !writes.isPending(guid)))
  lifetime.own(watch(() => heldGuids(validation), forgetSettled))
  lifetime.own(contributors.dispose)
  lifetime.own(authors.dispose)
  lifetime.own(askedBlocks.dispose)
  lifetime.own(createFollowDefinitions({ ...options, writes }).dispose)

  let name = username()
  const renamed = createListeners()
  function followName(): void {
    const earlier = name
    if (username() === earlier || !isAtHome()) return
    name = username()
    contributors.rename(earlier)
    writes.rename(earlier)
    // Whose they are is looked at only when a block is shown anew.
    const own = [...blocks.records.values()].filter(({ modified_user: by }) => by === earlier || by === name)
    blocks.put(own.map((block) => ({ ...block })))
    renamed.tell()
  }
  lifetime.follow(hub, 'user', writes.noteSignedIn)
  lifetime.follow(hub, 'user', followName)

  lifetime.follow(hub, 'connection:socket:changed', broadcasts.noteSocket)
  lifetime.follow(hub, 'bp:restore:started', broadcasts.noteOwnRestore)
  lifetime.follow(hub, 'bp:restore:ended', broadcasts.noteRestoreEnd)

  /** Refused changes are asked about; what only waits for a connection comes back, where this device keeps it. */
  function beforeUnload(event: BeforeUnloadEvent): void {
    writes.flush()
    const reason = reasonToStay()
    if (!reason) return
    event.preventDefault()
    event.returnValue = reason
  }
  function reasonToStay(): LeavingReason | undefined {
    // What is held, refused or not, comes back with the next visit where this device could keep it.
    const isLosingHeld = isOpen && validation.held.size > 0 && !kept.isKept()
    // Of many new blocks the wires would be missing, too.
    if (isLosingHeld || isLosing() || askedBlocks.isAskingMany()) return 'unsent'
    if (isOpen && refusedGuids(validation).length) return 'refused'
    return isOpen && state.isSwitching ? 'switching' : undefined
  }
  /** Some edits are in this window only, and go with it. */
  const isLosing = () =>
    !(isConnected && !writes.hasSessionEnded()) && (askedBlocks.isAsking() || (writes.hasUnsent() && !kept.isKept()))
  /** Lasts until the last edits have gone, or can't. */
  const leaving = createLifetime()
  leaving.follow(hub, 'connection:state', (state) => {
    isConnected = state === 'open'
    toldEdits.noteConnection(isConnected)
  })
  leaving.listen(window, 'beforeunload', beforeUnload)
  leaving.listen(window, 'pagehide', writes.flush)
  const leaveWork = () => left.leave(writes.isResetting())
  leaving.listen(window, 'pagehide', leaveWork)
  lifetime.own(async () => {
    isOpen = false
    leaveWork()
    await storing.finishAdding()
    const { size } = validation.held
    const title = state.blueprint?.title
    const where = title ? `“${title}”` : 'the blueprint you left'
    // What can't go now is left to the next visit, which knows what others did meanwhile.
    const isSent = (await writes.sendLast()) || writes.hasSessionEnded()
    leaving.dispose()
    await typedTexts.closeTyped()
    const more = (await kept.close()) ? ' They come back when you open it again.' : ''
    if (validation.held.size > size || !isSent)
      notify({ text: `Your last changes to ${where} could not be saved.${more}`, tone: 'red' })
  })

  /** Reads the blocks while nothing is written, and tells what others did to them unheard. */
  async function readBetweenWrites<Rows extends readonly unknown[]>(read: () => Promise<Rows>): Promise<Rows> {
    let asked: ReadonlyMap<string, Shown> = new Map()
    const rows = await writes.betweenWrites(toldEdits.catchUp, (shown) => {
      asked = shown
      return read()
    })
    // What is lost is told by what was saved before. A draft that equals a newer save is no reset.
    broadcasts.tellUnheard(rows, asked)
    options.journal.savePoint.noteRead(rows)
    return rows
  }

  /** Asks while the blueprint is being switched. Once that is done nothing keeps the operator. */
  async function mayLeave(): Promise<boolean> {
    const { text, title } = LEAVING.switching
    return !state.isSwitching || askToLeave(text, title, () => state.isSwitching)
  }

  return {
    // Edits of blocks
    updateActions,
    updateActionWithData: edits.updateActionWithData,
    updateActionPositionBulk: edits.updateActionPositionBulk,
    signed: edits.signed,
    storeAction: storing.storeAction,
    storeActions: storing.storeActions,
    undoAdding: storing.undoAdding,
    finishAdding: storing.finishAdding,

    // Their way to the cluster
    bulkUpdateAction: writes.bulkUpdateAction,
    sendBulkUpdate: writes.sendBulkUpdate,
    drain: writes.drain,
    isOnItsWay: writes.isOnItsWay,
    isPending: writes.isPending,
    /** The operator has another name now, and the cluster has signed their drafts with it. */
    onRenamed: renamed.add,
    hasUnsent: writes.hasUnsent,
    hasSessionEnded: writes.hasSessionEnded,
    writeOf: writes.writeOf,
    onJudged: writes.onJudged,
    onWrite: writes.onWrite,
    resetBetweenWrites: writes.resetBetweenWrites,
    hearCopy: writes.hearCopy,
    storedCopy: writes.storedCopy,
    readBetweenWrites,

    // What the cluster refused
    validation,
    readCoreVersion: held.readCoreVersion,
    showCoreVersions: held.showCoreVersions,
    retryHeldWrites: held.retryHeldWrites,
    resetHeldBlocks: held.resetHeldBlocks,
    dismissValidationNote: held.dismissValidationNote,
    /** The operator leaves without these edits, knowingly. */
    giveUpRefused(): void {
      const guids = refusedGuids(validation)
      kept.forget(guids)
      guids.forEach(contributors.noteUndone)
    },

    // Others on this blueprint
    aiActivity: broadcasts.aiActivity,
    othersIn: contributors.othersIn,
    othersInSaved: contributors.othersInSaved,
    /** Who wrote the block as it is, saved or not. */
    authorOf(guid: string): string | null | undefined {
      const block = blocks.records.get(guid)
      return block && authors.authorOf(block)
    },
    broadcastUnsaved: broadcasts.broadcastUnsaved,
    broadcastUnsavedBulk: broadcasts.broadcastUnsavedBulk,
    broadcastEdited: broadcasts.broadcastEdited,
    broadcastJoined: broadcasts.broadcastJoined,
    broadcastLeft: broadcasts.broadcastLeft,
    takePutOff: putOff.takePutOff,
    toldEdits,
    toldContributors,
    halfWires,
    broadcastReplaced(item: BroadcastMessage): void {
      news.hearReplaced(item)
      lostTexts.forgetTold()
    },
    tellGone: news.tellGone,
    broadcastRemoved: news.hearRemoved,
    broadcastRestored: news.hearRestored,
    broadcastSwitched: activation.broadcastSwitched,

    // The blueprint itself
    activate: activation.activate,
    deactivate: activation.deactivate,
    onSwitched: activation.onSwitched,
    unsavedStarters: activation.unsavedStarters,
    updateBlueprint: createBlueprintInfo(options),

    // What outlives the page
    putBackKept: putBack.putBackKept,
    putBackTyped: typedTexts.putBackTyped,
    typedBefore: typedTexts.typedBefore,
    keepTyped: typedTexts.keepTyped,
    dropTyped: typedTexts.dropTyped,
    leaveTyped: typedTexts.leaveTyped,
    keepField: typedTexts.keepField,
    dropField: typedTexts.dropField,
    areTextsKept: typedTexts.areTextsKept,
    closeTyped: typedTexts.closeTyped,
    isLosing,
    mayLeave,
    dispose: lifetime.dispose,
  }
}

export type Drafts = ReturnType<typeof createDrafts>
