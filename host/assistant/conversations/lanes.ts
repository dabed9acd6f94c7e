import type { ChangedBlueprint, LaneState, NewEvent } from '#libs/assistant/events'
import { isGuid } from '#libs/blueprint-guid'
import { messageOf } from '#libs/values'
import { classOf, STAGE, TEST } from '../../agents/tools/tool-classes'
import { createTurns } from '../../lib/turns'
import type { Logger } from '../../lib/types'
import type { OwnCounts } from '../gate/cluster-reads'
import type { Grant } from '../gate/grants'
import { closingSummary } from './helper-summary'
import { leftIn, writableIn } from './lane'
import type { Records } from './records'
import type { Runner } from './runner'

const ANSWER_CHARS = 1000

/** A helper from its start, or the operator's next message to it, until its lead was told how that ended. */
interface Work {
  cluster: string
  /** That it may change. */
  blueprints: Set<string>
  /** Its engine has got a message. */
  hasBegun: boolean
  /** Its lead is being told. */
  isEnding: boolean
  /** Since its last step. */
  said: string
  staged: boolean
  tested: boolean
  published: Set<string>
}

export interface TurnEnd {
  ok: boolean
  stopped: boolean
}

export interface LaneOptions {
  records: Pick<Records, 'lane' | 'lanes' | 'list' | 'setLane'>
  runner: Pick<Runner, 'isLive' | 'busy' | 'stop'>
  /** A question of the conversation waits for the operator. */
  hasPending(conversation: string): boolean
  /** What the helper itself has staged on the blueprint; null: that can't be read. */
  draftCounts(grant: Grant, blueprint: string): Promise<OwnCounts | null>
  emit(cluster: string, conversation: string, event: NewEvent): void
  log: Logger
}

/**
 * Who works on what: each blueprint is in the hands of one helper at most, and each end of a helper's work is told once
 * to the conversation that it works for, its lead. So is the end of a draft that the helper has left.
 */
export function createLanes({ records, runner, hasPending, draftCounts, emit, log }: LaneOptions) {
  const atWork = new Map<string, Work>()
  /** Helpers whose drafts the studio is publishing. */
  const publishing = new Set<string>()
  const inTurn = createTurns()
  let isClosed = false

  /** Of several that may change it, the one that has been at work the longest. */
  const holderOf = (cluster: string, guid: string): string | undefined =>
    [...atWork].find(([, work]) => work.cluster === cluster && work.blueprints.has(guid))?.[0]

  function take(cluster: string, helper: string, blueprints: readonly string[], hasBegun: boolean): void {
    atWork.set(helper, {
      cluster,
      blueprints: new Set(blueprints),
      hasBegun,
      isEnding: false,
      said: '',
      staged: false,
      tested: false,
      published: new Set(),
    })
  }

  /** Null: that can't be read. */
  const countsOn = (cluster: string, helper: string, blueprints: readonly string[]) =>
    Promise.all(
      blueprints.map((guid) =>
        draftCounts({ cluster, conversation: helper }, guid).catch((error: unknown) => {
          log.warn("could not read a helper's draft on", cluster, ':', messageOf(error))
          return null
        }),
      ),
    )

  /** What the helper has left on a blueprint; null: nothing. */
  function changeIn(guid: string, counts: OwnCounts | null): ChangedBlueprint | null {
    // Nobody knows, so it stays the helper's: else its work would be lost while the cluster is away.
    const { created, updated, removed } = counts ?? { created: 0, updated: 0, removed: 0 }
    return !counts || created + updated + removed > 0 ? { guid, created, updated, removed } : null
  }

  function stateOf({ ok, stopped }: TurnEnd, changed: ChangedBlueprint[], isLive: boolean): LaneState {
    if (stopped) return 'stopped'
    if (!ok) return 'failed'
    if (changed.length) return 'changed'
    return isLive ? 'published' : 'question'
  }

  /** Once, when all helpers that were started together have ended. */
  function sumUp(cluster: string, lead: string, batch: string | null): void {
    const started = records
      .lanes(cluster)
      .filter(({ lane }) => lane.lead === lead && lane.batch === batch)
      .toSorted((one, other) => one.lane.index - other.lane.index)
    if (batch === null || !started.length || started.some(({ lane }) => !lane.reported || lane.summarised)) return
    for (const { id } of started) records.setLane(cluster, id, { summarised: true })
    emit(cluster, lead, { type: 'helpers-done', batch, text: closingSummary(started.map(({ lane }) => lane)) })
  }

  async function report(helper: string, work: Work, end: TurnEnd): Promise<void> {
    const { cluster } = work
    const looked = work.hasBegun ? writableIn(records.lane(cluster, helper)!) : []
    const counts = await countsOn(cluster, helper, looked)
    const changed = looked.flatMap((guid, at) => changeIn(guid, counts[at]!) ?? [])
    // The next message may have reached it by now.
    const goesOn = atWork.get(helper) !== work
    const drafts = changed.map(({ guid }) => guid)
    const lost = looked.filter((_, at) => work.staged && counts[at]?.gone)
    const isTaken = work.staged && counts.some((one) => one?.taken)
    const draftGone = isTaken && !drafts.length && !work.published.size
    const lane = records.lane(cluster, helper)
    // It may have been removed meanwhile.
    if (!lane || isClosed) return
    // Also what it has published before: a later answer takes nothing back.
    const live = lane.live || work.published.size > 0
    const [state, answer] = [stateOf(end, changed, live), work.said.trim().slice(0, ANSWER_CHARS)]
    records.setLane(cluster, helper, { drafts, lost, draftGone, live, reported: true, working: goesOn, state, answer })
    if (!goesOn) atWork.delete(helper)
    const result = { state, changed, ...(draftGone && { draftGone }), tested: work.tested, answer }
    emit(cluster, lane.lead, { type: 'lane-ended', helper, ...result, published: [...work.published] })
    if (runner.isLive(helper) && !runner.busy(helper) && !hasPending(helper)) runner.stop(helper)
    sumUp(cluster, lane.lead, lane.batch)
  }

  /** Only the first of several ends counts. */
  async function end(helper: string, how: TurnEnd): Promise<void> {
    const work = atWork.get(helper)
    if (!work || work.isEnding || isClosed) return
    work.isEnding = true
    await inTurn(async () => {
      if (records.lane(work.cluster, helper)) await report(helper, work, how)
    }, helper).catch((error: unknown) => log.warn("could not report a helper's lane:", messageOf(error)))
    if (atWork.get(helper) === work) atWork.delete(helper)
  }

  function begin(cluster: string, helper: string): void {
    const lane = records.lane(cluster, helper)
    if (!lane) return
    take(cluster, helper, writableIn(lane), true)
    if (!lane.working) records.setLane(cluster, helper, { working: true })
  }

  /** These drafts of the helper's are published or gone. */
  function letGo(cluster: string, helper: string, blueprints: readonly string[]): void {
    const lane = records.lane(cluster, helper)
    if (!lane || !leftIn(lane).some((guid) => blueprints.includes(guid))) return
    const [drafts, lost] = [lane.drafts, lane.lost].map((all) => all.filter((guid) => !blueprints.includes(guid)))
    records.setLane(cluster, helper, { drafts, lost })
  }

  /**
   * The operator or a colleague may have ended by hand what an idle helper has left, or removed or restored its
   * blueprint.
   */
  async function lookAt(cluster: string, helper: string): Promise<void> {
    const looked = leftIn(records.lane(cluster, helper))
    const counts = await countsOn(cluster, helper, looked)
    const lane = records.lane(cluster, helper)
    if (!lane || isClosed || atWork.has(helper) || publishing.has(helper)) return
    const left = leftIn(lane)
    const lost = looked.filter((guid, at) => left.includes(guid) && (counts[at]?.gone ?? lane.lost.includes(guid)))
    const changed = looked.flatMap((guid, at) =>
      left.includes(guid) && !lost.includes(guid) ? (changeIn(guid, counts[at]!) ?? []) : [],
    )
    const drafts = changed.map(({ guid }) => guid)
    if (String(drafts) === String(lane.drafts)) return
    const draftGone = !changed.length
    const before = lane.state ?? 'stopped'
    const now = draftGone ? 'question' : 'changed'
    const state: LaneState = before === 'changed' || before === 'question' ? now : before
    records.setLane(cluster, helper, { drafts, lost, draftGone, state })
    const result = { state, changed, draftGone, tested: false, answer: lane.answer }
    emit(cluster, lane.lead, { type: 'lane-ended', helper, ...result, published: [] })
  }

  return {
    end,
    letGo,
    /** The studio has published this draft of the helper's. */
    goLive(cluster: string, helper: string, blueprint: string): void {
      records.setLane(cluster, helper, { live: true })
      letGo(cluster, helper, [blueprint])
    },
    isAtWork: (helper: string): boolean => atWork.has(helper),
    hasBegun: (helper: string): boolean => atWork.get(helper)?.hasBegun === true,
    countAtWork: (cluster: string): number => [...atWork.values()].filter((work) => work.cluster === cluster).length,
    /** From its start on, also while its engine isn't there yet. */
    hold: (cluster: string, helper: string, blueprints: readonly string[]) => take(cluster, helper, blueprints, false),

    /** Hears every event of every conversation. */
    observe(cluster: string, helper: string, event: NewEvent): void {
      if (isClosed) return
      const { type } = event
      if ((type === 'user-message' && !event.queued) || type === 'message-started') return begin(cluster, helper)
      const work = atWork.get(helper)
      if (type === 'studio-run-done') publishing.delete(helper)
      if (!work?.hasBegun) {
        // Steps outside of a turn are the studio's own.
        if (type === 'tool-started' && records.lane(cluster, helper)) publishing.add(helper)
        return
      }
      if (type === 'text') work.said += event.text
      else if (type === 'tool-started') work.said = ''
      else if (type === 'tool-finished' && event.ok) {
        const reach = classOf(event.tool, {})
        if (reach === STAGE) work.staged = true
        if (reach === TEST) work.tested = true
        if (event.tool === 'publish_staged' && isGuid(event.blueprint)) work.published.add(event.blueprint)
      } else if (type === 'turn-done') void end(helper, event)
      else if (type === 'conversation-ended') void end(helper, { ok: false, stopped: true })
    },

    /**
     * The helper of another conversation that has the blueprint in its hands, or has left a draft on it. `startedIn`: the
     * title of the conversation that shows it.
     */
    laneOn(
      cluster: string,
      guid: string,
      asker: string,
    ): { title: string; running: boolean; startedIn: string } | null {
      const others = records.lanes(cluster).filter(({ id }) => id !== asker)
      const holder = holderOf(cluster, guid)
      const running = others.find(({ id }) => id === holder)
      const found = running ?? others.find(({ lane }) => lane.drafts.includes(guid))
      if (!found) return null
      const { title, lead } = found.lane
      const startedIn = records.list(cluster).find(({ id }) => id === lead)?.title ?? ''
      return { title, running: found === running, startedIn }
    },

    /** Whether others have ended all that a conversation, helper or not, has staged on the blueprint. */
    async isDraftTaken(cluster: string, conversation: string, guid: string): Promise<boolean> {
      const [counts = null] = await countsOn(cluster, conversation, [guid])
      return counts?.taken === true && !changeIn(guid, counts)
    },

    /** Looks whether what idle helpers have left on these blueprints is still there, and tells their leads if not. */
    async lookAgain(cluster: string, blueprints: readonly string[]): Promise<void> {
      const idle = records
        .lanes(cluster)
        .filter(({ id, lane }) => !atWork.has(id) && leftIn(lane).some((guid) => blueprints.includes(guid)))
      await Promise.all(idle.map(({ id }) => inTurn(() => lookAt(cluster, id), id)))
    },

    created(cluster: string, helper: string, guid: string): void {
      const lane = records.lane(cluster, helper)
      if (!lane || writableIn(lane).includes(guid)) return
      records.setLane(cluster, helper, { created: [...lane.created, guid] })
      atWork.get(helper)?.blueprints.add(guid)
    },

    /** Tells how those ended that were at work when the studio did. */
    async recover(cluster: string): Promise<void> {
      for (const { id, lane } of records.lanes(cluster)) {
        if (!lane.working || atWork.has(id) || runner.isLive(id)) continue
        take(cluster, id, writableIn(lane), true)
        await end(id, { ok: true, stopped: true })
      }
      for (const { lane } of records.lanes(cluster)) sumUp(cluster, lane.lead, lane.batch)
    },

    /** Its conversation is gone. */
    forget: (helper: string): void => void atWork.delete(helper),
    /** The studio ends: what is at work is told of at the next start, when the cluster can be asked. */
    close: (): void => void (isClosed = true),
  }
}

export type Lanes = ReturnType<typeof createLanes>
