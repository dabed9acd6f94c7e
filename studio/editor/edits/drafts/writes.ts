import { Auth } from '#core/session/auth'
import { isNoAnswer, NoAnswerError } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { messageOf } from '#libs/values'
import type { Blocks } from '../../ground/blocks'
import type { Cluster } from '../../ground/cluster'
import type { Foundation } from '../../ground/foundation'
import { isSameWork } from '../journal/fields'
import type { Edit, Journal } from '../journal/journal'
import { createListeners } from '../../ground/listeners'
import { cleanForWrite, readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import { findingsFromRefusal, findingsFromWriteResult } from '../../model/findings'
import { newsOfJoined, newsOfReplaced, type ColleagueNews, type News } from './colleague-news'
import { createCoreCopies, UNHEARD } from './core-copies'
import { wiredGuids } from '../../model/wires'
import { planHold } from './hold-plan'
import { joinEdits, replacedValues } from './join-edits'
import type { KeptEdits } from './kept-edits'
import { isSameBlock, type LateWrites } from './late-writes'
import { faultlessGuids, heldGroupMembers, markHeld, settleWritten, type ValidationState } from './validation-state'

const PATH = 'blueprintactions/bulkunsaved'
const PAUSE_MS = 500
/** A request that the cluster swallowed must not hold up all later ones. Doubled for a cluster that is only slow. */
const PATIENCE_MS = 20_000
/** The cluster looks at each block first, and at the wires between them only when nothing else is wrong. */
const RESENDS = 2
/** After a failure that isn't about the blocks. Doubled as long as it lasts. */
const [RETRY_MS, LONGEST_RETRY_MS] = [5000, 60_000]

const log = new Logger('BlueprintView')

export interface WritesOptions extends Pick<Foundation, 'components' | 'isReadOnly' | 'shapes' | 'username'> {
  blocks: Pick<Blocks, 'records' | 'put' | 'remove'>
  cluster: Pick<Cluster, 'request'>
  validation: ValidationState
  kept: Pick<KeptEdits, 'edited' | 'sent' | 'accepted' | 'forget'>
  late: Pick<LateWrites, 'cameAs' | 'copiesOf' | 'forget' | 'isEmpty' | 'note'>
  journal: Pick<Journal, 'isAsSaved'>
  news: Pick<ColleagueNews, 'tellAll'>
  /** The window still works on the cluster that these blocks are of, and for the same user. */
  isAtHome(): boolean
  isConnected(): boolean
}

/**
 * Changed blocks go to the cluster whole, in one request, a moment after the last change of a burst. There is one write
 * at a time: a cluster that works on two at once may keep the older copy.
 */
export function createWrites(options: WritesOptions) {
  const { blocks, cluster, components, isReadOnly, username, validation, kept, late, journal, news, isAtHome } = options
  const { isConnected, shapes } = options
  /** Copies, not guids: what was changed is written even when the canvas is gone by then. */
  const waiting = new Map<string, ActionRecord>()
  /** On their way, with what others did to them since. */
  let sent = new Map<string, ActionRecord>()
  /** The write that is on its way, and whoever waits for its end. */
  let last: Promise<void> = Promise.resolve()
  let pause: ReturnType<typeof setTimeout> | undefined
  let retry: ReturnType<typeof setTimeout> | undefined
  let retryPause = RETRY_MS
  let patience = PATIENCE_MS
  let isAnswered = true
  /** From then on the cluster refuses whatever this page asks: what waits is for the next one. */
  let hasSessionEnded = false
  /** The cluster failed to read the blocks: an edit of old ones would take back what others did. */
  let isBehind = false
  const coreCopies = createCoreCopies()
  /** The newest write that carried each block. */
  const writeOf = new Map<string, number>()
  let writeSeq = 0
  /** The newest write when the operator last asked for a reset. */
  let resetSeq = Infinity
  const judged = createListeners<[guids: readonly string[]]>()

  const peersOf = (guid: string) => wiredGuids(coreCopies.baseOf(guid) ?? { in_pins: [], out_pins: [] })
  const canSend = () => isConnected() && isAtHome() && !hasSessionEnded && !isBehind
  const isOnItsWay = (guid: string): boolean => waiting.has(guid) || sent.has(guid)
  const isPending = (guid: string): boolean => isOnItsWay(guid) || validation.held.has(guid)

  function queue(copies: Iterable<ActionRecord>): void {
    for (const copy of copies) waiting.set(copy._meta.guid, copy)
    clearTimeout(pause)
    pause = waiting.size ? setTimeout(sendBulkUpdate, PAUSE_MS) : undefined
  }

  /** The operator's changes, once they are on the canvas. */
  function queueChanges(changes: Edit['changes']): void {
    for (const { before, after } of changes) {
      if (!isPending(after._meta.guid)) coreCopies.begin(before)
    }
    kept.edited(changes)
    queue(changes.map(({ after }) => after))
  }

  /** Ends the pause. Never fails: whoever needs the cluster up to date goes on after a refusal too. */
  function sendBulkUpdate(): Promise<void> {
    clearTimeout(pause)
    return (last = last.then(write))
  }

  async function write(): Promise<void> {
    if (!waiting.size) return
    if (canSend()) return deliver(takeWaiting([...waiting.keys()]))
    isAnswered = false
    queue([])
  }

  async function deliver(copies: ActionRecord[], resends = 0): Promise<void> {
    for (; copies.length; resends++) {
      sent = new Map(copies.map((copy) => [copy._meta.guid, copy]))
      writeSeq++
      for (const guid of sent.keys()) writeOf.set(guid, writeSeq)
      copies = await patiently(send(copies)).then(
        (result) => accepted(copies, result),
        (error) => (isNoAnswer(error) || endsSession(error) ? unanswered(copies) : refused(copies, error, resends)),
      )
    }
    sent = new Map()
  }

  function endsSession(error: unknown): boolean {
    hasSessionEnded ||= Auth.isDeadTokenError(error) || messageOf(error) === 'SCOPE_ACCESS_FORBIDDEN'
    return hasSessionEnded
  }

  function send(copies: readonly ActionRecord[]): Promise<unknown> {
    kept.sent(copies)
    const body = copies.map((copy) => cleanForWrite({ ...copy, ...shapes.drawnSize(copy) }))
    return cluster.request('PUT', PATH, { body })
  }

  /** As they are now. Held blocks go with all that is held with them. */
  function takeWaiting(wanted: readonly string[]): ActionRecord[] {
    const together = (guid: string) => (validation.held.has(guid) ? heldGroupMembers(validation, guid) : guid)
    const guids = new Set(wanted.flatMap(together))
    const copies = [...guids].flatMap((guid) => waiting.get(guid) ?? sent.get(guid) ?? blocks.records.get(guid) ?? [])
    for (const guid of guids) waiting.delete(guid)
    return copies
  }

  function accepted(copies: ActionRecord[], result: unknown): ActionRecord[] {
    isAnswered = true
    patience = PATIENCE_MS
    retryPause = RETRY_MS
    const findings = findingsFromWriteResult(result, copies)
    const isJudged = findings.length || copies.some(({ _meta }) => validation.marks.has(_meta.guid))
    settleWritten(validation, copies, findings)
    if (isJudged) judged.tell(copies.map(({ _meta }) => _meta.guid))
    const stored = copies.filter(({ _meta }) => !validation.held.has(_meta.guid))
    kept.accepted(stored)
    for (const copy of stored) {
      const { guid } = copy._meta
      coreCopies.accept(copy, sent.get(guid)!)
      if (!waiting.has(guid)) coreCopies.end(guid)
    }
    return []
  }

  /** No answer is no refusal: the same goes again, or what has become of it since. */
  function unanswered(copies: ActionRecord[]): ActionRecord[] {
    isAnswered = false
    for (const copy of copies) late.note(copy, waiting.get(copy._meta.guid) ?? copy)
    queue(copies.filter(({ _meta }) => !waiting.has(_meta.guid)))
    return []
  }

  /** Answers what can go again: all of it where the cluster itself failed, or what wasn't refused. */
  async function refused(copies: ActionRecord[], error: unknown, resends: number): Promise<ActionRecord[]> {
    isAnswered = true
    const reading = findingsFromRefusal(error, copies)
    if (reading.kind === 'unreadable' && resends < RESENDS) {
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS * 2 ** resends))
      return takeWaiting([...sent.keys()])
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

  function retryLater(): void {
    clearTimeout(retry)
    retry = setTimeout(retryFaultless, retryPause)
    retryPause = Math.min(2 * retryPause, LONGEST_RETRY_MS)
  }

  /** Each group goes alone, so that one that breaks the cluster holds up no other. */
  function retryFaultless(): void {
    const guids = faultlessGuids(validation)
    if (guids.length && (isReadOnly.value || !canSend())) return retryLater()
    const oneOfEach = new Map(guids.map((guid) => [validation.groups.get(guid) ?? guid, guid]))
    for (const guid of oneOfEach.values())
      last = last.then(() => (validation.held.has(guid) ? deliver(takeWaiting([guid]), RESENDS) : undefined))
  }

  /** As the cluster will sign it: it was written here, whoever else has a hand in it. */
  function signed(joined: ActionRecord, author = username()): ActionRecord {
    const { modified_user: _, ...block } = joined
    return journal.isAsSaved(block) ? block : { ...block, modified_user: author }
  }

  /** The cluster has a copy that isn't from here. An edit that it lacks takes in what others did, as it goes whole. */
  function noteCoreCopy(copy: ActionRecord, sender?: unknown): News | null {
    const { guid } = copy._meta
    const known = coreCopies.baseOf(guid)
    if (!known) return null
    // A given-up write may have brought it to the cluster after all.
    const { origin, whole: theirs } = coreCopies.take(copy, sender, late.copiesOf(guid))
    // As it was known to be there: nothing has come since.
    if (!isSameBlock(copy, known)) late.cameAs(copy)
    const here = waiting.get(guid) ?? sent.get(guid) ?? (validation.held.has(guid) && blocks.records.get(guid))
    if (sent.has(guid)) sent.set(guid, joinEdits(known, sent.get(guid)!, theirs))
    if (!here) return null
    const joined = signed(components.rebuilt(joinEdits(known, here, theirs), copy), here.modified_user)
    const isOthers = copy.modified_user !== here.modified_user
    // Also where nothing comes in: what the colleague was typing there is finished, and no longer seen.
    blocks.put([joined])
    if (!isSameWork(cleanForWrite(here), cleanForWrite(joined))) {
      kept.edited([{ before: copy, after: joined }])
      if (isOnItsWay(guid)) queue([joined])
    }
    if (!isOthers) return null
    return newsOfJoined(here, joined, copy) ?? newsOfReplaced(copy.modified_user, replacedValues(origin, joined, copy))
  }

  /** What was given up and came after all, unheard: the cluster has an older state than it once had. */
  function sendOverLate(rows: readonly unknown[]): void {
    if (isReadOnly.value || (late.isEmpty() && coreCopies.isEmpty())) return
    const changes = rows.flatMap((row) => {
      const before = readBlock(row)
      const after = before && blocks.records.get(before._meta.guid)
      if (!after || isPending(after._meta.guid)) return []
      // A block that is as it was saved is signed by nobody: what wasn't known as saved, somebody has saved since.
      const isOwn = before.modified_user ? before.modified_user === username() : journal.isAsSaved(before)
      if (isOwn && !isSameBlock(after, before) && late.cameAs(before)) return { before, after }
      const whole = before.modified_user ? coreCopies.withOwn(before) : before
      return whole === before ? [] : { before, after: signed(components.rebuilt(whole, before)) }
    })
    blocks.put(changes.map(({ after }) => after))
    queueChanges(changes)
  }

  /** `shown` were on the canvas when the cluster was asked. */
  function noteRead(rows: readonly unknown[], shown: ReadonlyMap<string, ActionRecord>): void {
    // The canvas of the timeline is of another day, and the blocks are read again when it closes.
    if (isReadOnly.value || coreCopies.isEmpty()) return
    const there = new Map(rows.flatMap((row) => readBlock(row) ?? []).map((copy) => [copy._meta.guid, copy]))
    for (const copy of there.values()) coreCopies.read(copy)
    const gone = coreCopies.bases().filter(([guid]) => shown.has(guid) && !there.has(guid))
    for (const [guid, copy] of gone) there.set(guid, asGone(copy))
    news.tellAll(new Map([...there].map(([guid, copy]) => [guid, noteCoreCopy(copy, copy.modified_user && UNHEARD)])))
    for (const [guid] of gone) if (waiting.has(guid) && blocks.records.get(guid)?.is_removed) forget(guid)
  }

  /** An edit brings a block back whose removal was saved; to write anything else there would do so too. */
  function forget(guid: string): void {
    waiting.delete(guid)
    coreCopies.end(guid)
    kept.forget([guid])
    blocks.remove([guid])
  }

  function patiently<T>(request: Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      let timer: ReturnType<typeof setTimeout>
      function giveUp(): void {
        // Without a connection it hasn't been sent, and goes with the next one.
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
    isOnItsWay,
    /** Hears of written blocks when there was something wrong with one of them, or is now. */
    onJudged: judged.add,
    /** The newest state of the block is here and not on the cluster: reading the blocks again must not replace it. */
    isPending,

    queueChanges,

    /** Writes blocks as they stand on the canvas. */
    bulkUpdateAction: (guids: Iterable<string>): void =>
      queue([...guids].flatMap((guid) => blocks.records.get(guid) ?? [])),

    /** Everything that has been changed until now is with the cluster, or is held. False: it can't be reached. */
    async drain(): Promise<boolean> {
      await sendBulkUpdate()
      return isAnswered
    },

    /** For a canvas that is left: ends when nothing waits any more, or nothing can be sent. Answers whether all went. */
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

    /** Changes that would be lost if the window closed now. */
    hasUnsent: (): boolean => waiting.size + sent.size > 0,

    /** Another number than before: this window has written the block since. */
    writeOf: (guid: string): number | undefined => writeOf.get(guid),

    noteCoreCopy,
    hearCopy: coreCopies.hear,
    takenBy: coreCopies.takenBy,

    beginReset: (): void => void (resetSeq = writeSeq),
    /** A reset takes what was there when it was asked for, however late the cluster carries it out. */
    isSinceReset: (guid: string): boolean => (writeOf.get(guid) ?? 0) > resetSeq,

    /**
     * Reads the blocks while nothing is written. Others may have changed them unheard, and an edit of an old copy would
     * take that back. `read` gets what is on the canvas now.
     */
    readBetweenWrites<Rows extends readonly unknown[]>(
      read: (shown: ReadonlyMap<string, ActionRecord>) => Promise<Rows>,
    ): Promise<Rows> {
      let shown: ReadonlyMap<string, ActionRecord> = new Map()
      const reading = last.then(async () => {
        shown = new Map(blocks.records)
        const rows = await read(shown)
        isBehind = false
        sendOverLate(rows)
        return rows
      })
      last = patiently(reading).then(
        (rows) => noteRead(rows, shown),
        (error) => void (isBehind ||= !isNoAnswer(error)),
      )
      return reading
    },

    /**
     * An echo doesn't match the canvas: whether it may be of a write that was given up and came after all. The cluster
     * may have altered that, so any other echo is taken for one, but only once.
     */
    isDoubtful: (copy: ActionRecord): boolean =>
      !isReadOnly.value && !isPending(copy._meta.guid) && (late.cameAs(copy) || late.forget(copy._meta.guid)),
  }
}

export type Writes = ReturnType<typeof createWrites>

/** A block whose removal was saved, and so took its wires off all others. */
const asGone = (copy: ActionRecord): ActionRecord => ({
  ...copy,
  modified_user: undefined,
  is_removed: true,
  in_pins: [],
  out_pins: [],
})
