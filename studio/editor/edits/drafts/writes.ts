import { Auth } from '#core/session/auth'
import { isNoAnswer, NoAnswerError } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import type { Blocks } from '../../ground/blocks'
import type { Cluster } from '../../ground/cluster'
import type { Foundation } from '../../ground/foundation'
import { diffFields, isSameValue, isSameWork, isWorkOn, type FieldChange } from '../journal/fields'
import type { Edit, Journal } from '../journal/journal'
import { createListeners } from '../../ground/listeners'
import { cleanForWrite, readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import { findingsFromRefusal, findingsFromWriteResult } from '../../model/findings'
import type { Authors } from './authors'
import type { AwaitedNews } from './awaited-news'
import type { Contributors } from './contributors'
import type { Base, Complete, EditState, GivenUp, Own, Shown, Theirs } from './glossary'
import { wiredGuids } from '../../model/wires'
import { planHold } from './hold-plan'
import { joinEdits } from './join-edits'
import type { KeptEdits } from './kept-edits'
import type { LeftWork } from './left-work'
import { isSameBlock, type LateWrites } from './late-writes'
import type { LostTexts } from './lost-texts'
import { createStoredCopies, hasEntries } from './stored-copies'
import { UNHEARD, type ToldEdits } from './told-edits'
import {
  faultlessGuids,
  heldGroupMembers,
  markHeld,
  refusedGuids,
  settleWritten,
  type ValidationState,
} from './validation-state'

const PATH = 'blueprintactions/bulkunsaved'
const PAUSE_MS = 500
/** Without an answer a write is given up after this time, or it would hold up all later ones. Doubled each time. */
const PATIENCE_MS = 20_000
/**
 * So often the rest of a refused write is sent again at once. The cluster looks at the wires between blocks only when
 * no block alone is wrong, so a second refusal may name others than the first.
 */
const RESENDS = 2
/** The pause after a failure of the cluster that isn't about the blocks. Doubled as long as it lasts. */
const [RETRY_MS, LONGEST_RETRY_MS] = [5000, 60_000]

type Change = Edit['changes'][number]

/** Clusters that were asked for a reset since the page was loaded. It may come when its canvas was left. */
const haveReset = new WeakSet<object>()

const log = new Logger('BlueprintView')

export interface WritesOptions extends Pick<Foundation, 'components' | 'isReadOnly' | 'shapes' | 'username'> {
  blocks: Pick<Blocks, 'records' | 'put' | 'remove'>
  cluster: Pick<Cluster, 'request'>
  validation: ValidationState
  kept: Pick<KeptEdits, 'edited' | 'joined' | 'sent' | 'accepted' | 'forget'>
  late: Pick<LateWrites, 'cameAs' | 'hasSent' | 'mayReplace' | 'giveUp' | 'isEmpty' | 'under'>
  journal: Pick<Journal, 'isAsSaved' | 'rebase' | 'savePoint'>
  authors: Pick<Authors, 'hadRemoved' | 'noteUndone' | 'setSince'>
  contributors: Pick<Contributors, 'noteAccepted' | 'noteJoined' | 'noteUndone'>
  left: Pick<LeftWork, 'noteAccepted'>
  lostTexts: Pick<LostTexts, 'forgetUndone'>
  news: AwaitedNews
  toldEdits: Pick<
    ToldEdits,
    | 'begin'
    | 'isEditedIn'
    | 'isNewer'
    | 'isSetByOthers'
    | 'isSetIn'
    | 'isUnanswered'
    | 'isWorkOn'
    | 'note'
    | 'noteAccepted'
    | 'tell'
  >
  /** The window still works on the cluster that these blocks are of, and for the same user. */
  isAtHome(): boolean
  isConnected(): boolean
}

/**
 * Changed blocks go to the cluster whole, in one request, a moment after the last change of a burst. There is one write
 * at a time: a cluster that works on two at once may keep the older copy.
 */
export function createWrites(options: WritesOptions) {
  const { blocks, cluster, components, isReadOnly, username, validation, kept, late, left, journal, news, isAtHome } =
    options
  const { authors, contributors, isConnected, lostTexts, shapes, toldEdits } = options
  /** Copies, not guids: they are written even when their canvas is closed by then. */
  const waiting = new Map<string, Own>()
  /** The blocks of the write that has no answer yet, with what others did to them since. */
  let sent = new Map<string, Own>()
  /** On what the edits of that write were made. */
  let sentOn = new Map<string, Base | undefined>()
  /** The blocks of that write that the cluster has told of already. The answer may come later. */
  const come = new Set<string>()
  /** The newest copies of what is held, since the canvas may show the past. */
  const held = new Map<string, Own>()
  /** Settles with the newest write. */
  let last: Promise<void> = Promise.resolve()
  /** Settles once the pending edits have taken in what was read last. */
  let joining = last
  let pause: ReturnType<typeof setTimeout> | undefined
  let retry: ReturnType<typeof setTimeout> | undefined
  let retryPause = RETRY_MS
  let patience = PATIENCE_MS
  let isAnswered = true
  /** The cluster refuses whatever this page asks until the operator signs in again. Otherwise the next page has it. */
  let hasSessionEnded = false
  /** The cluster failed to read the blocks. Until it can, edits wait: they may undo what others did meanwhile. */
  let isBehind = false
  const stored = createStoredCopies(toldEdits)
  /** The operator may be renamed. */
  const ownNames = new Set([username()])
  const isTheirDraft = ({ modified_user: author }: ActionRecord) => author !== undefined && !ownNames.has(author)
  /** The number of the newest write with each block. */
  const writeOf = new Map<string, number>()
  let writeSeq = 0
  /** The number of the newest write when the operator last asked for a reset, perhaps on a canvas before this one. */
  let resetSeq = haveReset.has(cluster) ? 0 : Infinity
  /** A reset was asked for, and has no answer yet. */
  let isResetting = false
  /** Edits that the cluster took meanwhile. What they have replaced is news only if the reset fails. */
  let untold: ActionRecord[] = []
  const judged = createListeners<[guids: readonly string[]]>()
  const writing = createListeners()

  const peersOf = (guid: string) => wiredGuids(stored.baseOf(guid) ?? { in_pins: [], out_pins: [] })
  const canSend = () => isConnected() && isAtHome() && !hasSessionEnded && !isBehind

  function stateOf(guid: string): EditState | undefined {
    if (waiting.has(guid)) return 'waiting'
    if (sent.has(guid)) return 'sent'
    return validation.held.has(guid) ? 'held' : undefined
  }
  const isPending = (guid: string): boolean => stateOf(guid) !== undefined
  const newestOf = (guid: string): Own | undefined =>
    waiting.get(guid) ?? sent.get(guid) ?? (validation.held.has(guid) ? held.get(guid) : undefined)
  const isOnItsWay = (guid: string): boolean => waiting.has(guid) || sent.has(guid)

  function queue(copies: Iterable<Own>): void {
    for (const copy of copies) waiting.set(copy._meta.guid, copy)
    clearTimeout(pause)
    pause = waiting.size ? setTimeout(sendBulkUpdate, PAUSE_MS) : undefined
  }

  /** Takes the operator's changes, which are on the canvas by then. */
  function queueChanges(changes: Edit['changes'], begin = ({ before }: Change) => stored.begin(before)): void {
    for (const change of changes) {
      const { guid } = change.after._meta
      if (isPending(guid)) continue
      begin(change)
      news.end(guid)
    }
    kept.edited(changes)
    queue(changes.map(({ after }) => after))
  }

  /** Writes the canvas over late writes from here. That is no edit: what others do to these blocks meanwhile counts. */
  const writeOverLate = (changes: Edit['changes']): void =>
    queueChanges(changes, ({ before, after }) => stored.beginOver(before, after))

  /** Writes what waits at once. Never fails: whoever needs the cluster up to date goes on after a refusal too. */
  function sendBulkUpdate(): Promise<void> {
    clearTimeout(pause)
    return (last = last.then(write))
  }

  async function write(): Promise<void> {
    if (!waiting.size || isResetting) return
    if (canSend()) return deliver(withoutUndone(takeWaiting([...waiting.keys()])))
    isAnswered = false
    queue([])
  }

  /** The cluster never had what was undone. A write of it would only take a colleague's draft over. */
  function withoutUndone(copies: ActionRecord[]): ActionRecord[] {
    const refused = new Set(refusedGuids(validation))
    const undone = copies.filter((copy) => (refused.has(copy._meta.guid) ? isLeftToOthers : isUndone)(copy))
    settleUndone(undone)
    return copies.filter((copy) => !undone.includes(copy))
  }

  async function deliver(copies: ActionRecord[], resends = 0): Promise<void> {
    for (; copies.length; resends++) {
      sent = new Map(copies.map((copy) => [copy._meta.guid, copy]))
      sentOn = new Map([...sent.keys()].map((guid) => [guid, stored.baseOf(guid)]))
      come.clear()
      writeSeq++
      for (const guid of sent.keys()) writeOf.set(guid, writeSeq)
      copies = await patiently(send(copies)).then(
        (result) => accepted(copies, result),
        (error) => {
          const open = copies.filter(({ _meta }) => sent.has(_meta.guid))
          return isNoAnswer(error) || endsSession(error) ? unanswered(open) : refused(open, error, resends)
        },
      )
      for (const [guid, copy] of sent) if (validation.held.has(guid)) held.set(guid, copy)
    }
    sent = new Map()
  }

  function endsSession(error: unknown): boolean {
    hasSessionEnded ||= Auth.isDeadTokenError(error) || messageOf(error) === 'SCOPE_ACCESS_FORBIDDEN'
    return hasSessionEnded
  }

  function send(copies: readonly ActionRecord[]): Promise<unknown> {
    writing.tell()
    kept.sent(copies)
    const told = copies.map((copy) => {
      const { guid } = copy._meta
      const base = stored.baseOf(guid) ?? copy
      return { base, copy, seen: news.seenOf(guid), undone: undoneIn(base, copy).map(({ key }) => key) }
    })
    toldEdits.tell(told)
    const body = copies.map((copy) => cleanForWrite({ ...copy, ...shapes.drawnSize(copy) }))
    return cluster.request('PUT', PATH, { body })
  }

  /** The newest copies of these blocks, and of all that is held together with them. */
  function takeWaiting(wanted: readonly string[]): ActionRecord[] {
    const together = (guid: string) => (validation.held.has(guid) ? heldGroupMembers(validation, guid) : guid)
    const guids = new Set(wanted.flatMap(together))
    const copies = [...guids].flatMap((guid) => waiting.get(guid) ?? sent.get(guid) ?? blocks.records.get(guid) ?? [])
    for (const guid of guids) waiting.delete(guid)
    return copies
  }

  /** Takes an earlier edit, where it still waits. Those that were made on top of it since wait on. */
  function takeEarlier({ own, base }: { own: Own; base: Base }): Own[] {
    const { guid } = own._meta
    const newest = waiting.get(guid)
    if (!newest) return []
    const copy = joinEdits(base, own, stored.baseOf(guid) ?? own)
    if (isSameBlock(copy, newest)) waiting.delete(guid)
    return [copy]
  }

  function accepted(copies: ActionRecord[], result: unknown): ActionRecord[] {
    isAnswered = true
    patience = PATIENCE_MS
    retryPause = RETRY_MS
    const findings = findingsFromWriteResult(result, copies)
    const isJudged = findings.length || copies.some(({ _meta }) => validation.marks.has(_meta.guid))
    settleWritten(validation, copies, findings)
    if (isJudged) judged.tell(copies.map(({ _meta }) => _meta.guid))
    const settled = copies.filter(({ _meta: { guid } }) => sent.has(guid) && !validation.held.has(guid))
    kept.accepted(settled)
    for (const copy of settled) {
      const { guid } = copy._meta
      stored.accept(copy, sent.get(guid)!)
      toldEdits.noteAccepted(guid)
      contributors.noteAccepted(guid)
      if (!waiting.has(guid)) stored.end(guid)
    }
    // What is about to be reset is no work that the next page could miss.
    if (!isResetting) left.noteAccepted(settled.map(({ _meta }) => _meta.guid))
    const done = settled.filter(({ _meta }) => !waiting.has(_meta.guid))
    if (isResetting) untold.push(...done)
    else news.tellAccepted(done)
    return []
  }

  /** No answer is no refusal: the blocks go again, with what has been edited since. */
  function unanswered(copies: ActionRecord[]): ActionRecord[] {
    isAnswered = false
    for (const copy of copies) {
      const { guid } = copy._meta
      late.giveUp(copy, waiting.get(guid) ?? copy, Date.now(), sentOn.get(guid))
    }
    queue(copies.filter(({ _meta }) => !waiting.has(_meta.guid)))
    return []
  }

  /** Answers what can go again: all of it where the cluster itself failed, otherwise what wasn't refused. */
  async function refused(copies: ActionRecord[], error: unknown, resends: number): Promise<ActionRecord[]> {
    isAnswered = true
    const reading = findingsFromRefusal(error, copies)
    if (reading.kind === 'unreadable' && resends < RESENDS) {
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS * 2 ** resends))
      // What was edited since a reset was asked for must not go before it.
      return isResetting ? [...sent.values()] : takeWaiting([...sent.keys()])
    }
    // The cluster may refuse what it has itself, and an undo leaves no more. The others go again without that.
    const undone = copies.filter(({ _meta }) => isAsStored(sent.get(_meta.guid)!))
    if (undone.length) {
      settleUndone(undone)
      return copies.filter((copy) => !undone.includes(copy))
    }
    let plan = planHold(copies, reading, peersOf)
    const isNoHelp = resends > 0 && (plan.merged ?? plan.resend).length === copies.length
    if (resends >= RESENDS || isNoHelp) plan = planHold(copies, { findings: [] }, peersOf)
    const found = `${reading.findings.length} finding(s), holding`
    log.warn('Core refused a canvas write:', messageOf(error), found, plan.hold.length, 'block(s)')
    markHeld(validation, reading, plan.hold, copies, plan.groups)
    validation.isForbidden = messageOf(error) === 'INSUFFICIENT_PERMISSIONS'
    if (reading.kind === 'unreadable') retryLater()
    return [...(plan.merged ?? plan.resend)]
  }

  /** The cluster has the same, and no write that is on its way there takes it away again. */
  function isAsStored(own: Own): boolean {
    const { guid } = own._meta
    const copies = [stored.copyOf(guid), stored.seenCopyOf(guid)]
    return copies.every((copy) => copy !== undefined && isSameBlock(own, copy)) && !late.mayReplace(own)
  }

  /** Whether the cluster may have the edit already, or get it in a moment. */
  const hasGone = (guid: string): boolean => sent.has(guid) || toldEdits.isUnanswered(guid)
  /** The edit was undone before it went. */
  const isNothing = (base: Base, own: Own): boolean => !hasGone(own._meta.guid) && !diffFields(base, own).length

  /** The same for one of a colleague's draft. It keeps no block that they have removed meanwhile. */
  function isUndone(own: Own): boolean {
    const { guid } = own._meta
    const base = stored.baseOf(guid)
    if (!base || !isTheirDraft(base) || hasGone(guid)) return false
    return base.is_removed ? isLeftToOthers(own) : isNothing(base, own) && isAsStored(own)
  }

  /** The same, or others have removed the block, which only the refused edit had kept. */
  function isLeftToOthers(own: Own): boolean {
    const copy = stored.copyOf(own._meta.guid)
    const isRemovedByOthers =
      copy?.is_removed && copy.modified_user !== username() && !authors.hadRemoved(own._meta.guid)
    return isAsStored(isRemovedByOthers ? { ...own, is_removed: true } : own)
  }

  /** Ends edits of which nothing is left. */
  function settleUndone(copies: readonly ActionRecord[]): void {
    if (!copies.length) return
    const guids = copies.map(({ _meta }) => _meta.guid)
    settleWritten(validation, copies, [])
    judged.tell(guids)
    const settled = guids.filter((guid) => !waiting.has(guid))
    kept.forget(settled)
    const shown = settled.flatMap((guid) => blocks.records.get(guid) ?? [])
    const lost = shown.filter(({ _meta, is_removed }) => !is_removed && isGone(_meta.guid))
    news.tellGone(lost.filter((block) => authors.setSince(undefined, block).length))
    authors.noteUndone(shown)
    blocks.put(shown.map(asTheirs))
    for (const guid of settled) {
      if (!hasOwnValues(guid)) contributors.noteUndone(guid)
      stored.settle(guid)
      stored.end(guid)
      news.end(guid)
    }
  }

  /** A colleague may have written an edit along that the cluster took, and the refused one only set the same again. */
  function hasOwnValues(guid: string): boolean {
    const [saved, shown] = [journal.savePoint.savedCopy(guid), blocks.records.get(guid)]
    return !!saved && !!shown && authors.setSince(saved, shown).some((value) => stored.hasTaken(guid, value))
  }

  /** Its removal was saved. Of one that isn't saved yet the operator has heard. */
  function isGone(guid: string): boolean {
    const copy = stored.copyOf(guid)
    return copy?.is_removed === true && !copy.modified_user
  }

  /** The block that is as others have written it, with their name, or removed by them. */
  function asTheirs(own: ActionRecord): ActionRecord {
    const { is_removed, modified_user } = stored.copyOf(own._meta.guid) ?? own
    const { modified_user: _, ...block } = is_removed ? { ...own, is_removed } : own
    return modified_user ? { ...block, modified_user } : block
  }

  function retryLater(): void {
    clearTimeout(retry)
    retry = setTimeout(retryFaultless, retryPause)
    retryPause = Math.min(2 * retryPause, LONGEST_RETRY_MS)
  }

  /** Sends what is held for no fault of its own. Each group goes alone, so that one that fails holds up no other. */
  function retryFaultless(): void {
    const guids = faultlessGuids(validation)
    if (guids.length && (isReadOnly.value || !canSend())) return retryLater()
    const oneOfEach = new Map(guids.map((guid) => [validation.groups.get(guid) ?? guid, guid]))
    for (const guid of oneOfEach.values())
      last = last.then(() => (validation.held.has(guid) ? deliver(takeWaiting([guid]), RESENDS) : undefined))
  }

  /** Signed as the cluster will sign it: with the name of whoever writes it, whatever others have done in it. */
  function signed(joined: ActionRecord, author = username()): ActionRecord {
    const { modified_user: _, ...block } = joined
    return journal.isAsSaved(block) ? block : { ...block, modified_user: author }
  }

  /** What a reset brings back is nobody's change, whatever they did to the block since. */
  function withSavedValues(theirBase: Base, theirs: Theirs): Base {
    const saved = journal.savePoint.savedCopy(theirs._meta.guid)
    const isBack = ({ key, newValue }: FieldChange) => saved && isSameValue(saved[key], newValue)
    const back = diffFields(theirBase, theirs).filter(isBack)
    return { ...theirBase, ...Object.fromEntries(back.map(({ key, newValue }) => [key, newValue])) }
  }

  /**
   * The base of an edit that takes back what a write without an answer had set. Their copy may hold that, since the
   * cluster has carried the write out.
   */
  function withTakenBack(base: Base, own: Own, theirs: Complete, givenUp: readonly GivenUp[]): Base {
    const set = givenUp.flatMap(({ base: before, copy }) => (before ? diffFields(before, copy) : []))
    const isTakenBack = ({ key, newValue }: FieldChange) =>
      isSameValue(own[key], base[key]) &&
      isSameValue(theirs[key], newValue) &&
      !toldEdits.isSetByOthers(own._meta.guid, key, newValue)
    return { ...base, ...Object.fromEntries(set.filter(isTakenBack).map(({ key, newValue }) => [key, newValue])) }
  }

  /** The base of a removal that others had done, too, and took back: the own one stands. */
  function withOwnRemoval(base: Base, own: Own, theirs: Complete): Base {
    const isOwn = base.is_removed && own.is_removed && !theirs.is_removed && news.isRemoving(own._meta.guid)
    if (!isOwn) return base
    const { is_removed: _, ...standing } = own
    return { ...standing, in_pins: theirs.in_pins, out_pins: theirs.out_pins } as ActionRecord
  }

  /** The fields in which an edit only undoes something. */
  const undoneIn = (base: Base, own: Own): FieldChange[] =>
    diffFields(base, own).filter(({ key }) => news.hasUndone(own._meta.guid, key))

  /** The base of an edit that gives way where it only undoes something, and somebody else has edited the same meanwhile. */
  function withUndone(base: Base, own: Own, theirs: Complete, sender: unknown): Base {
    const undone = undoneIn(base, own)
    // To undo an edit keeps no block that they have removed.
    const isNoEdit = theirs.is_removed && !base.is_removed && undone.length === diffFields(base, own).length
    // Lists of pins are joined entry by entry.
    const isEdited = ({ key, newValue }: FieldChange) =>
      !hasEntries(newValue) && !isSameValue(base[key], theirs[key]) && toldEdits.isEditedIn(theirs, sender, key)
    const given = undone.filter((change) => isNoEdit || isEdited(change))
    const keys = given.map(({ key }) => key)
    news.giveWay(own._meta.guid, keys)
    lostTexts.forgetUndone(own._meta.guid, keys)
    return { ...base, ...Object.fromEntries(given.map(({ key, newValue }) => [key, newValue])) }
  }

  /**
   * Somebody else has changed a block with a pending edit. That edit takes in what they did, since the block is written
   * whole.
   */
  function joinPending(theirs: Theirs, sender?: unknown): void {
    const { guid } = theirs._meta
    const base = stored.baseOf(guid)
    if (!base) return
    const givenUp = late.under(theirs)
    const { theirBase, complete } = stored.take(theirs, sender, givenUp)
    // The cluster has carried the write out after all.
    if (givenUp.length) contributors.noteAccepted(guid)
    const newsBase = withSavedValues(theirBase, theirs)
    const isSettled = !theirs.modified_user
    if (isSettled && !theirs.is_removed) journal.savePoint.put(theirs)
    // What is heard is somebody else's, and the base itself has been there before: neither is a late write from here.
    if (sender === UNHEARD && !isSameBlock(theirs, base)) late.cameAs(theirs)
    const own = newestOf(guid)
    const onTheirs = (begun: Base, copy: Own) =>
      joinEdits(withOwnRemoval(begun, copy, complete), copy, complete, toldEdits.isWorkOn)
    if (sent.has(guid)) sent.set(guid, onTheirs(base, sent.get(guid)!))
    if (!own) return journal.rebase({ base: theirBase, theirs })
    const begun = withUndone(withTakenBack(base, own, complete, givenUp), own, complete, sender)
    const edited = onTheirs(begun, own)
    // A removal of theirs stays their draft, so that a save of the operator's doesn't make it final.
    const author = edited.is_removed && !own.is_removed ? theirs.modified_user : own.modified_user
    const joined = signed(components.rebuilt(edited, theirs), author)
    journal.rebase({ base: theirBase, theirs, own, joined, isRefused: stateOf(guid) === 'held' })
    const { modified_user: who } = theirs
    // One that was undone bears no name.
    if (who !== (own.modified_user ?? username())) news.meet({ own, theirs, base: newsBase, who })
    // A write of an undone edit would only take their draft over.
    const isStanding = theirs.modified_user ? isTheirDraft(theirs) : !theirs.is_removed
    // Both have done the same, or an undo only brings back a block that they have kept by then.
    const isSame = isTheirDraft(theirs) && !hasGone(guid) && isSameBlock(joined, theirs)
    const isOver = isSame || (isNothing(begun, own) && (isStanding || journal.isAsSaved(own)))
    // They have done the same as what the cluster refused here.
    if ((stateOf(guid) === 'held' || isOver) && isAsStored(joined)) {
      waiting.delete(guid)
      blocks.put([joined])
      // A refused removal may have given way.
      news.tellAccepted([joined])
      return settleUndone([joined])
    }
    // Where their save has taken the edit along, a signed copy would be a draft without any work.
    const isSigned = own.modified_user === joined.modified_user
    const isChanged = !isSigned || !isSameWork(cleanForWrite(own), cleanForWrite(joined))
    if (isChanged || isSettled || theirs.modified_user) contributors.noteJoined(theirs)
    // Also where nothing has changed: the canvas stops showing what a colleague is typing when their text arrives.
    blocks.put([joined])
    if (isChanged) {
      kept.joined(joined)
      if (isOnItsWay(guid)) queue([joined])
      else held.set(guid, joined)
    }
  }

  /** Finds late writes among the blocks that were read, and writes the newer edits from here over them. */
  function sendOverLate(rows: readonly unknown[]): void {
    if (isReadOnly.value || (late.isEmpty() && stored.isEmpty())) return
    const overLate: Change[] = []
    const changes = rows.flatMap((row) => {
      const before = readBlock(row)
      const after = before && blocks.records.get(before._meta.guid)
      if (!after || isPending(after._meta.guid)) return []
      // Nobody signs a block that is as it was saved. Unless this window knows it so, somebody has saved it since.
      const isOwn = before.modified_user ? before.modified_user === username() : journal.isAsSaved(before)
      if (isOwn && !isSameBlock(after, before) && late.cameAs(before)) {
        overLate.push({ before, after: signed(after) })
        return []
      }
      const mended = stored.withOwn(before)
      return mended === before ? [] : { before, after: signed(components.rebuilt(mended, before)) }
    })
    blocks.put([...changes, ...overLate].map(({ after }) => after))
    queueChanges(changes)
    writeOverLate(overLate)
  }

  /** What others did while this window had no connection has a place in the order of all edits, too. */
  function noteUnheard(rows: readonly unknown[], shown: ReadonlyMap<string, Shown>): void {
    for (const copy of rows.flatMap((row) => readBlock(row) ?? [])) {
      const before = shown.get(copy._meta.guid)
      if (before && !isPending(copy._meta.guid)) toldEdits.note(before, copy, UNHEARD)
    }
  }

  /**
   * The pending edits take in what others did while this window had no connection. `shown` was on the canvas when the
   * cluster was asked.
   */
  function joinRead(rows: readonly unknown[], shown: ReadonlyMap<string, Shown>): void {
    if (isReadOnly.value || stored.isEmpty()) return
    const read = new Map(rows.flatMap((row) => readBlock(row) ?? []).map((copy) => [copy._meta.guid, copy]))
    for (const copy of read.values()) stored.read(copy)
    const gone = stored.bases().filter(([guid]) => shown.has(guid) && !read.has(guid))
    for (const [guid, base] of gone) {
      read.set(guid, asGone(base))
      journal.savePoint.forget(guid)
    }
    for (const copy of read.values()) joinPending(copy, UNHEARD)
    for (const [guid] of gone) if (waiting.has(guid) && blocks.records.get(guid)?.is_removed) forget(guid)
  }

  /** For a block that is removed here and on the cluster: any further write would bring it back. */
  function forget(guid: string): void {
    waiting.delete(guid)
    stored.end(guid)
    kept.forget([guid])
    blocks.remove([guid])
  }

  /** Gives a request up when it has no answer for long. */
  function patiently<T>(request: Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      let timer: ReturnType<typeof setTimeout>
      function giveUp(): void {
        // Without a connection it hasn't been sent yet, and goes as soon as there is one.
        if (!isConnected()) return wait()
        patience *= 2
        reject(new NoAnswerError())
      }
      const wait = () => void (timer = setTimeout(giveUp, patience))
      wait()
      request.then(resolve, reject).finally(() => clearTimeout(timer))
    })
  }

  return {
    sendBulkUpdate,
    stateOf,
    isOnItsWay,
    /** Hears which blocks were written, where something was wrong with one of them, or is now. */
    onJudged: judged.add,
    /** Hears of each write right before it goes. */
    onWrite: writing.add,
    /** The canvas is ahead of the cluster: reading the blocks again must not replace this one. */
    isPending,

    queueChanges,
    writeOverLate,

    /** Writes blocks as they stand on the canvas. */
    bulkUpdateAction: (guids: Iterable<string>): void =>
      queue([...guids].flatMap((guid) => blocks.records.get(guid) ?? [])),

    /** Everything that has been changed until now is with the cluster, or is held. False: it can't be reached. */
    async drain(): Promise<boolean> {
      await sendBulkUpdate()
      return isAnswered
    },

    /**
     * For a canvas that is closed: ends when nothing waits any more, or nothing can be sent. Answers whether all went.
     */
    async sendLast(): Promise<boolean> {
      for (;;) {
        await sendBulkUpdate()
        if (!waiting.size || !canSend()) break
        await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
      }
      clearTimeout(retry)
      clearTimeout(pause)
      return !waiting.size
    },

    /**
     * For a page that may be gone in a moment: what waits goes at once, also past a write that is on its way. Should
     * the page stay, the usual write follows.
     */
    flush(): void {
      if (!waiting.size || !canSend()) return
      if (sent.size) send([...waiting.values()]).catch(() => {})
      else void sendBulkUpdate()
    },

    hasSessionEnded: (): boolean => hasSessionEnded,
    noteSignedIn: (): void => void (hasSessionEnded = false),
    /** The operator has another name now. */
    rename(earlier: string): void {
      ownNames.add(username())
      for (const copies of [waiting, sent, held])
        for (const [guid, copy] of copies)
          if (copy.modified_user === earlier) copies.set(guid, { ...copy, modified_user: username() })
    },
    isResetting: (): boolean => isResetting,

    /** Changes that would be lost if the window closed now. */
    hasUnsent: (): boolean => waiting.size + sent.size > 0,

    /** The number of the newest write of all. */
    newest: (): number => writeSeq,
    /** The newest write with the block. Another number than before: this window has written the block since. */
    writeOf: (guid: string): number | undefined => writeOf.get(guid),

    /**
     * The cluster tells of a change. What it tells after the write from here, but before the answer to that, is newer:
     * the edit from here isn't pending any more, or it would hide the newer copy for good.
     */
    noteTold(guid: string, copy: ActionRecord | null, isFromHere: boolean): void {
      const own = sent.get(guid)
      if (!own) return
      if (isFromHere && copy && isSameBlock(own, copy)) come.add(guid)
      else if (come.has(guid)) {
        accepted([own], {})
        sent.delete(guid)
      }
    },
    /** A given-up write has come while a newer edit is pending. To undo that isn't to undo this one. */
    noteLate(copy: ActionRecord): void {
      const own = sent.get(copy._meta.guid)
      const isNewest = own && isSameBlock(own, copy)
      if (isPending(copy._meta.guid) && !isNewest && late.hasSent(copy)) stored.noteLate(copy)
    },
    joinPending,
    /** The cluster no longer has the block. An edit on its way there brings it back, unless there is no work in it. */
    noteRemoved(guid: string): void {
      const [base, own] = [stored.baseOf(guid), waiting.get(guid) ?? sent.get(guid)]
      if (!base || !own) return
      if (hasGone(guid) || isWorkOn(base, own)) return void stored.take(asGone(base), undefined)
      waiting.delete(guid)
      kept.forget([guid])
      stored.end(guid)
      news.end(guid)
    },
    /** Ends once pending edits have taken in what was read just now. */
    whenJoined: (): Promise<void> => joining,
    /** These blocks are gone, and with them what was refused here: to remove them. */
    noteGone: (gone: readonly ActionRecord[]): void =>
      settleUndone(gone.filter(({ _meta, is_removed }) => is_removed && validation.held.has(_meta.guid))),
    /** Somebody else has changed a block without a pending edit. Answers the block as it is to be shown. */
    hearCopy(theirs: Theirs, shown: Shown | undefined, sender: unknown): ActionRecord {
      const seen = stored.hear(theirs, shown, sender)
      // An undone edit that came late has ended a newer draft on the cluster. That is still shown here, and not saved.
      const isDraft = !theirs.modified_user && shown?.modified_user && !isSameBlock(seen, theirs)
      return components.rebuilt(isDraft ? { ...seen, modified_user: shown.modified_user } : seen, theirs)
    },
    /** The block as the cluster has it, where that was heard a moment ago. */
    storedCopy: stored.copyOf,
    lostTo: stored.lostTo,

    /**
     * Resets once all edits made until now are with the cluster. Those made since wait for the answer, and take in the
     * reset: else they would bring back what it ends, or end with it. Fails where the cluster can't be reached.
     */
    resetBetweenWrites<Answer>(reset: () => Promise<Answer>): Promise<Answer> {
      const copies = [...new Map([...sent, ...waiting]).values()]
      const earlier = copies.map((own) => ({ own, base: stored.baseOf(own._meta.guid) ?? own }))
      async function resetNow(): Promise<Answer> {
        if (!waiting.size || canSend()) await deliver(earlier.flatMap(takeEarlier))
        else isAnswered = false
        if (!isAnswered) throw new NoAnswerError()
        resetSeq = writeSeq
        haveReset.add(cluster)
        const answer = await patiently(reset())
        untold = []
        return answer
      }
      isResetting = true
      const resetting = last.then(resetNow).finally(() => {
        isResetting = false
        news.tellAccepted(untold)
        untold = []
        queue([])
      })
      last = resetting.then(
        () => {},
        () => {},
      )
      return resetting
    },
    /** Whether the block was written after the last reset was asked for: then that reset doesn't concern it. */
    isSinceReset: (guid: string): boolean => (writeOf.get(guid) ?? 0) > resetSeq,

    /**
     * Reads the blocks while nothing is written. Others may have changed them unheard, and an edit of an old copy would
     * undo that. `read` gets what is on the canvas after `prepare`.
     */
    betweenWrites<Rows extends readonly unknown[]>(
      prepare: () => Promise<void>,
      read: (shown: ReadonlyMap<string, Shown>) => Promise<Rows>,
    ): Promise<Rows> {
      let shown: ReadonlyMap<string, Shown> = new Map()
      const reading = last.then(async () => {
        await prepare()
        shown = new Map(blocks.records)
        const rows = await read(shown)
        isBehind = false
        sendOverLate(rows)
        noteUnheard(rows, shown)
        return rows
      })
      last = joining = patiently(reading).then(
        (rows) => joinRead(rows, shown),
        (error) => void (isBehind ||= !isNoAnswer(error)),
      )
      return reading
    },
  }
}

export type Writes = ReturnType<typeof createWrites>

/**
 * Stands for a block that the cluster no longer has: its removal was saved, and took its wires off all others. The
 * operator may have undone their own in that moment.
 */
const asGone = (copy: ActionRecord): ActionRecord => ({
  ...copy,
  modified_user: copy.is_removed ? copy.modified_user : undefined,
  is_removed: true,
  // An edit brings it back as a new one.
  is_created: true,
  in_pins: [],
  out_pins: [],
})
