/*
 * Builds the Assistant out of its parts and returns the calls that its pages, its questions and a
 * session's end make on it. A message goes through `send` to the runner; what the engine reports
 * comes back through `hearEngine`, and its tool calls come in by the route, which hands them to
 * the gate. What happens in a conversation goes through `emit`, which numbers, stores and
 * broadcasts it and then shows it to the lanes. The parts need one another in circles, so several
 * are reached through functions that may run only once everything is built.
 */
import type { AssistantStatus, EngineAnswer } from '#libs/assistant/engines'
import type { AssistantEvent, AssistantEventType, NewEvent, Plan, StoredEvent } from '#libs/assistant/events'
import type {
  ConversationSummary,
  DraftTaker,
  Outcome,
  PublishOutcome,
  SendResult,
} from '#libs/assistant/conversations'
import { messageOf } from '#libs/values'
import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentHost } from '../../agents/process/types'
import { classOf, READ } from '../../agents/tools/tool-classes'
import type { Settings } from '../../lib/settings'
import { createTurns } from '../../lib/turns'
import type { Logger } from '../../lib/types'
import { createPresentTools } from '../answers/present'
import { createResults } from '../answers/results'
import { createApprovals, type Settlement } from '../approvals/ledger'
import type { EngineTools, Environment, Spawn } from '../engines/contract'
import { createSourceTools } from '../engines/source-tools'
import { createGate } from '../gate/gate'
import { createGrants } from '../gate/grants'
import { createPlans } from '../gate/plans'
import { joinTools } from '../gate/tool-sets'
import { createClusterReads } from '../gate/cluster-reads'
import { STOPPED } from '../gate/runs'
import type { Attachments } from './attachments'
import { createBlueprintTitles } from './blueprint-titles'
import { createEarlierTools } from './earlier-tools'
import { createEngineChoice, type EngineEntry, type WantedChoice } from './engine-choice'
import { createEngineQuestions } from './engine-questions'
import { createHelperStart, type HelperTools } from './helper-start'
import { createHelpers, type Helpers } from './helpers'
import { leftIn, writableIn } from './lane'
import { createLanes, type Lanes } from './lanes'
import { createMessages, type SaidByPage } from './messages'
import { engineLines, preambleFor } from './preamble'
import { createRecords, type RecordFiles } from './records'
import { createRoute } from './route'
import { createRunner, type Runner, type RunnerOptions } from './runner'

/** How long a conversation that nobody uses keeps its folder. */
const KEPT_MS = 14 * 24 * 60 * 60_000

/** Events after which the conversation is written to the disk at once, with all that came before. */
const PERSIST_ON: ReadonlySet<AssistantEventType> = new Set([
  'user-message',
  'message-started',
  'queue-cleared',
  'turn-done',
  'conversation-ended',
  'plan-ready',
  'error',
  'helpers-started',
  'lane-ended',
  'lanes-published',
  'helpers-done',
  'studio-run-done',
])
/** So is a step that has changed something: only its conversation offers to publish the draft, or to discard it. */
const isKeptAtOnce = (event: NewEvent): boolean =>
  PERSIST_ON.has(event.type) || (event.type === 'tool-finished' && (classOf(event.tool) ?? READ) !== READ)

export interface AssistantOptions {
  agentHost: AgentHost
  /** In the order in which they are offered. */
  engines: readonly EngineEntry[]
  settings: Settings
  spawn: Spawn
  /** What engines are told of the operator. */
  parentEnv: Environment
  pluginDir: string
  /** Corrects what the skills say of things that a conversation here doesn't have. */
  instructionNotes: string
  appVersion: string
  /**
   * A cluster's histories, the folders its conversations work in and the state of their agents all
   * lie below this directory, each in a folder of its own.
   */
  clusterDirFor(cluster: string): string
  /** Who is signed in there; also who was, while their conversations are being removed. */
  userOf(cluster: string): { user: string; username: string }
  /** To the cluster's windows. */
  broadcast(cluster: string, event: AssistantEvent): void
  /** The engine's part of the list of tools in force. */
  toolListFor(engine: string): EngineTools | null
  refreshToolList(): Promise<boolean>
  /** A new tool may be cleared without a new studio. */
  listUpdates: boolean
  beforeWrite(cluster: string, blueprint: string): Promise<void>
  attachments: Pick<Attachments, 'place'>
  blueprintTitle(cluster: string, blueprint: string): Promise<string | null>
  recordFiles: RecordFiles
  files: RunnerOptions['files']
  /**
   * In milliseconds. It stamps the events and is compared with `updatedAt` to find old
   * conversations, so both have to come from the same kind of clock.
   */
  now?: () => number
  log: Logger
}

/** The Assistant as its pages, its questions and the end of a session reach it. */
export function createAssistant(options: AssistantOptions) {
  const { agentHost, settings, clusterDirFor, log, now = Date.now } = options
  const randomId = () => randomBytes(8).toString('hex')
  // Two letters from a to z: a byte of 30 leaves 4 after the division by 26, and 97 + 4 is the
  // code of "e".
  const letters = [...randomBytes(2)].map((byte) => String.fromCodePoint(97 + (byte % 26))).join('')

  const grants = createGrants()
  const approvals = createApprovals({ now })
  const plans = createPlans({ now })
  const results = createResults({ run: letters })
  // Conversations whose engine has met a new tool. `hearEngine` adds them; the questions and the
  // messages hold the same set, so it must stay one object.
  const freshNext = new Set<string>()
  // Conversations that have been told of new features once. Nothing here takes one out again, so
  // each is told only once while this object lives.
  const toldFeatures = new Set<string>()
  const seenClusters = new Set<string>()
  // One instance for both the start of helpers and the messages: with one each, neither could wait
  // for the other.
  const inTurn = createTurns()

  // `onDrop` names `lanes` and `runner`, which are declared further down. That works as long as it
  // is called later; a call during `createRecords` itself would throw.
  const records = createRecords({
    files: options.recordFiles,
    dirFor: (cluster) => join(clusterDirFor(cluster), 'assistant-history'),
    namesOf(cluster) {
      const { user, username } = options.userOf(cluster)
      // An empty name is left out: with no user and the username "ann", the list is just "ann".
      return [user, username].filter(Boolean)
    },
    // What a conversation leaves outside its record goes with it: its results, its lanes and its
    // files. The files are removed without anybody waiting for it.
    onDrop(cluster, conversation) {
      results.forget(conversation)
      lanes.forget(conversation)
      void runner.forgetFiles(cluster, conversation)
    },
    now,
    log,
  })
  const { isHelper } = records

  // The order matters. The number is taken first, so that the record and the pages hold the same
  // one. The lanes come last, because they can emit events themselves: such an answer gets a
  // higher number and reaches the pages after the event that caused it.
  function emit(cluster: string, conversation: string, event: NewEvent): void {
    const stamped = { ...event, at: now(), n: records.nextNumber(cluster, conversation) }
    records.append(cluster, conversation, stamped, isKeptAtOnce(event))
    options.broadcast(cluster, { ...stamped, conversation })
    lanes.observe(cluster, conversation, event)
  }
  /** Also where no engine runs: helpers' drafts are published when their work is over. */
  const clusterOf = (conversation: string): string | null =>
    runner.clusterOf(conversation) ?? records.clusterOf(conversation)
  const emitHere = (conversation: string, event: NewEvent): void => {
    // An event for a conversation that neither the runner nor the records know is dropped without
    // a word.
    const cluster = clusterOf(conversation)
    if (cluster) emit(cluster, conversation, event)
  }

  const workspaceFor = (conversation: string): string => runner.workspaceFor(conversation) ?? ''
  const hasPending = (conversation: string): boolean => approvals.pendingFor(conversation).length > 0
  /** Plans start without a question only for the user who said so. */
  const consentOn = (cluster: string): string => {
    // For cluster "a" and user "u1" the entry is "a u1"; the username stands in only where the
    // user is empty. Somebody else who signs in on the same cluster has another entry, and so
    // doesn't inherit the consent.
    const { user, username } = options.userOf(cluster)
    return `${cluster} ${user || username}`
  }
  // Reads the settings at each call, so a change by `setAutoStart` counts from the next plan on.
  const autoStart = (cluster: string): boolean => entriesIn('assistantAutoStart').includes(consentOn(cluster))
  // The runner is handed over as a function, here and for the questions, because it is created
  // only further down and needs both of them itself.
  const choices = createEngineChoice({ entries: options.engines, settings, runner: () => runner, isHelper })
  const questions = createEngineQuestions({ approvals, runner: () => runner, emit, freshNext })

  // `draftCounts` is for the lanes alone; the other reads are spread into the gate's options.
  const { draftCounts, ...clusterReads } = createClusterReads({
    agentHost,
    workspaceFor,
    usernameOf: (cluster) => options.userOf(cluster).username || null,
    now,
  })

  const gate = createGate({
    agentHost,
    plans,
    approvals,
    results,
    workspaceFor,
    ...clusterReads,
    autoStart,
    beforeWrite: options.beforeWrite,
    blueprintTitle: options.blueprintTitle,
    // Made for one grant, so that each tool is bound to the cluster and conversation it may speak
    // for. `gate` is named within its own options, which is fine because `stopCount` runs only
    // when a tool asks.
    studioTools(grant) {
      const { cluster, conversation } = grant
      const present = createPresentTools({
        results,
        conversation,
        stopCount: () => gate.stopCount(conversation),
        emit: (event) => emit(cluster, conversation, event),
      })
      return joinTools(createEarlierTools(records, grant), present, helperTools(grant))
    },
    // Only an engine whose entry says "studio" for its file tools gets them from here, and only
    // while the runner knows a workspace for the conversation. In all other cases the answer is
    // null.
    engineTools({ conversation }) {
      const reads = choices.entryFor(runner.engineOf(conversation))?.engine.fileTools
      const workspace = runner.workspaceFor(conversation)
      return reads === 'studio' && workspace ? createSourceTools({ workspace, pluginDir: options.pluginDir }) : null
    },
    // A conversation without a lane is no helper and gets no rules. A helper's share is worked out
    // from its lane at the time of asking.
    helperRules({ cluster, conversation }) {
      const lane = records.lane(cluster, conversation)
      return lane && { share: writableIn(lane) }
    },
    laneOn: ({ cluster, conversation }, blueprint) => lanes.laneOn(cluster, blueprint, conversation),
    onCreated: ({ cluster, conversation }, guid) => lanes.created(cluster, conversation, guid),
    home: options.parentEnv.HOME ?? null,
    emit: emitHere,
    files: { exists: existsSync, readFile: (path) => readFileSync(path, 'utf8') },
    now,
    log,
  })

  const route = createRoute({
    grants,
    log,
    serverInfo: { name: 'kelm-studio-assistant', version: options.appVersion },
    instructionsFor: ({ cluster }) => `These tools act on the KELM cluster ${cluster}.`,
    listTools: gate.listTools,
    // Two checks stand before the gate: the runner must have verified the engine, and the
    // conversation must be allowed to act just now. Whoever calls the gate by another way has to
    // make them too.
    async callTool(grant, name, args) {
      const { cluster, conversation } = grant
      // Until then nobody knows what the engine was started with.
      if (!runner.isVerified(conversation)) throw new Error('The assistant is still starting. Try again in a moment.')
      // An engine may go on after a stop, or between two messages.
      if (!runner.mayAct(conversation)) throw new Error(STOPPED)
      // Runs after a failed call as well as after a good one. While a turn is still busy nothing
      // is emitted, as the turn's own end will tell the pages.
      return gate.callTool(grant, name, args).finally(() => {
        // The operator has answered after the turn: nothing else ends what pages show as running.
        if (runner.isLive(conversation) && !runner.busy(conversation))
          emit(cluster, conversation, { type: 'studio-run-done' })
      })
    },
  })

  /** Passes an engine's event on, and notes what it means for the next message. */
  function hearEngine(cluster: string, conversation: string, event: NewEvent): void {
    // Later reports of new features end here: they are neither stored nor broadcast.
    if (event.type === 'new-features') {
      if (toldFeatures.has(conversation)) return
      toldFeatures.add(conversation)
    }
    // The remembered sign-in is dropped so that the engine's state is looked up anew. The event
    // still goes on to the pages below.
    if (event.type === 'error' && event.code === 'signed-out')
      choices.entryFor(runner.engineOf(conversation))?.setup.forgetSignIn()
    // The pages also learn whether the tool may be cleared soon, which depends on `listUpdates`.
    // The return keeps the event from being emitted a second time without that.
    if (event.type === 'error' && event.code === 'engine-new-tool') {
      freshNext.add(conversation)
      return emit(cluster, conversation, { ...event, soon: options.listUpdates })
    }
    emit(cluster, conversation, event)
  }

  const runner: Runner = createRunner({
    spawn: options.spawn,
    pluginDir: options.pluginDir,
    parentEnv: options.parentEnv,
    // Asked for at each use, so a changed choice needs no new runner.
    engine: () => choices.chosenEntry().engine,
    engineById: (id) => choices.entryFor(id)?.engine ?? null,
    // The `!` relies on the id being that of one of the entries; the runner gets its engines only
    // from the two lookups above.
    setupFor: (id) => choices.entryFor(id)!.setup,
    // Put together anew for each session, since the tool list, the allowed features and the
    // helpers' lines can change in between. `helpers` is declared below, so this can't be called
    // while the runner is being created.
    sessionFor: (cluster, engine, conversation) => ({
      tools: options.toolListFor(engine.id),
      ...questions.allowedIn(conversation),
      preamble: preambleFor(cluster, [
        options.instructionNotes,
        engineLines(engine, options.pluginDir).join('\n'),
        helpers.linesFor(cluster, conversation).join('\n'),
      ]),
    }),
    choiceFor: ({ id }) => choices.choiceFor(choices.entryFor(id)!),
    hasPending,
    grants,
    route,
    gate,
    agentHost,
    files: options.files,
    conversationsDir: (cluster) => join(clusterDirFor(cluster), 'assistant'),
    agentStateDirFor: (cluster, conversation) =>
      join(clusterDirFor(cluster), 'agent-state', 'conversations', conversation),
    randomId,
    emit: hearEngine,
    ask: questions.ask,
    log,
  })

  // From here on the parts take the runner and the gate as values, so these lines have to stay
  // below both. The lanes come before the helpers, which take them in turn.
  const lanes: Lanes = createLanes({ records, runner, hasPending, draftCounts, emit, log })
  const titles = createBlueprintTitles(options.blueprintTitle)
  const helpers: Helpers = createHelpers({ records, lanes, runner, plans, gate, titles, emit })
  const helperTools: HelperTools = createHelperStart({
    records,
    lanes,
    runner,
    plans,
    gate,
    questions,
    titles,
    inTurn,
    autoStart,
    randomId,
    emit,
    log,
  })

  // The stored value may have any shape. Something other than a list counts as empty, and entries
  // that aren't strings are skipped: "a", 5, "b" gives "a" and "b".
  function entriesIn(key: string): string[] {
    const stored = settings.get(key)
    return Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : []
  }
  const isOff = (cluster: string): boolean => entriesIn('assistantOff').includes(cluster)

  /** Without its files a helper can't publish what it has left: that is an earlier draft now, for anybody to finish. */
  function letGoOfOld(cluster: string): void {
    // Exactly 14 days is still kept, and a live conversation is kept whatever its age. The lanes
    // let go of its drafts before its files are removed. The record itself stays, so the
    // conversation can still be listed and read.
    for (const { id, updatedAt } of records.list(cluster)) {
      if (now() - updatedAt <= KEPT_MS || runner.isLive(id)) continue
      lanes.letGo(cluster, id, leftIn(records.lane(cluster, id)))
      void runner.forgetFiles(cluster, id)
    }
  }

  /** Once for each session. */
  function tidyUp(cluster: string): void {
    // The cluster is noted before the work begins, so that a second `status` during the recovery
    // doesn't start it again. A failed recovery is only logged, and is tried again no sooner than
    // after a `teardown`.
    if (seenClusters.has(cluster)) return
    seenClusters.add(cluster)
    letGoOfOld(cluster)
    lanes.recover(cluster).catch((error: unknown) => log.warn("could not settle the helpers' lanes:", messageOf(error)))
  }

  // The lead comes first, then its helpers as the records name them.
  const withHelpers = (cluster: string, lead: string): string[] => [lead, ...records.helpersOf(cluster, lead)]
  // Being live isn't enough: a page could name a conversation that runs on another cluster, and
  // must not stop it or ask in it.
  const isOurs = (cluster: string, conversation: string): boolean =>
    runner.isLive(conversation) && runner.clusterOf(conversation) === cluster

  /** How often the operator has stopped each conversation. */
  const stops = new Map<string, number>()
  const send = createMessages({
    records,
    runner,
    choices,
    helpers,
    attachments: options.attachments,
    freshNext,
    // The number only goes up, so one that has grown since it was last read means that there was a
    // stop in between.
    stopCount: (conversation) => stops.get(conversation) ?? 0,
    refreshToolList: options.refreshToolList,
    inTurn,
    randomId,
    emit,
    log,
  })

  return {
    // Pages ask for this, and so it is also what sets off the tidying of a cluster. The chosen
    // engine's state stands for the whole Assistant, which is why that engine has to be among the
    // states; a reason is added only where there is one.
    async status(cluster: string): Promise<AssistantStatus> {
      tidyUp(cluster)
      const engines = await choices.states()
      const engine = await choices.engineChoice()
      const { state, reason } = engines.find(({ id }) => id === engine.id)!
      return { state, ...(reason && { reason }), off: isOff(cluster), autoStart: autoStart(cluster), engine, engines }
    },

    setEngine: (cluster: string, conversation: string | null, wanted: WantedChoice): Promise<EngineAnswer> =>
      choices.setEngine(cluster, conversation, wanted),

    // Helpers have no line of their own; what they do shows on their lead. A lead that has
    // finished its turn is still busy while one helper works, and waiting while one helper has a
    // question open. `live` speaks of the lead's engine alone.
    list: (cluster: string): ConversationSummary[] =>
      records
        .list(cluster)
        .filter(({ helperOf }) => !helperOf)
        .map((summary) => ({
          ...summary,
          live: runner.isLive(summary.id),
          busy: withHelpers(cluster, summary.id).some(runner.busy),
          waiting: withHelpers(cluster, summary.id).some(hasPending),
        })),

    /** Without a conversation it begins one. */
    send: async (cluster: string, conversation: string | null, said: SaidByPage): Promise<SendResult> =>
      isOff(cluster) ? { ok: false, state: 'off' } : send(cluster, conversation, said),

    history: (cluster: string, conversation: string): StoredEvent[] => records.events(cluster, conversation),

    /** False: there was nothing to stop. */
    stopTurn(cluster: string, conversation: string): boolean {
      // An unknown conversation isn't counted. For a known one the count goes up first, even if
      // nothing turns out to be running and the answer is false.
      if (!records.has(cluster, conversation)) return false
      stops.set(conversation, (stops.get(conversation) ?? 0) + 1)
      // Stopping a helper leaves its lead and the other helpers alone.
      if (isHelper(cluster, conversation)) return helpers.stop(cluster, conversation)
      // Asks after its turn has ended, too, and starts of helpers.
      const isStopped =
        (isOurs(cluster, conversation) && runner.interrupt(conversation)) || gate.stopTurn(conversation) > 0
      // `helpers.stop` has to stand on the left: the other way round, a lead that was stopped
      // would end the expression, and its helpers would work on. In the same way the gate is asked
      // above only if there was no turn to interrupt.
      return helpers.stop(cluster, conversation) || isStopped
    },

    /** The operator asks for it, and is asked once more in the lead's conversation. */
    async publishLanes(cluster: string, lead: string, wanted: readonly string[]): Promise<PublishOutcome> {
      if (!records.has(cluster, lead) || isHelper(cluster, lead)) return { ok: false, reason: 'no-conversation' }
      try {
        // Some drafts may fail while others go out, and the answer is still ok: of three results
        // with two good ones, `published` is 2 and `failed` is 1. `isInDoubt` is there only when
        // at least one result says so.
        const answer = await helpers.publish(cluster, lead, wanted)
        if (!answer.ok) return answer
        const published = answer.results.filter(({ ok }) => ok).length
        const isInDoubt = answer.results.some((result) => result.isInDoubt)
        return { ok: true, published, failed: answer.results.length - published, ...(isInDoubt && { isInDoubt }) }
      } catch (error) {
        log.warn("could not publish the helpers' drafts on", cluster, ':', messageOf(error))
        return { ok: false, reason: 'failed' }
      }
    },

    /** Looks whether the drafts that its helpers have left are still there, or again. Events tell of what has changed. */
    checkLanes(cluster: string, lead: string): boolean {
      // The answer comes from the records at once and says only whether helpers had left any
      // drafts. The look itself goes on without being waited for.
      const left = records.helpersOf(cluster, lead).flatMap((id) => leftIn(records.lane(cluster, id)))
      void lanes.lookAgain(cluster, left)
      return left.length > 0
    },

    // Looks at the draft first, so that the answer doesn't rest on an old state. "others" goes
    // before "helper" if both hold; without either, nobody has taken it.
    async draftTaker(cluster: string, conversation: string, blueprint: string): Promise<DraftTaker | null> {
      if (!records.has(cluster, conversation)) return null
      await lanes.lookAgain(cluster, [blueprint])
      if (await lanes.isDraftTaken(cluster, conversation, blueprint)) return 'others'
      return lanes.laneOn(cluster, blueprint, conversation) && 'helper'
    },

    remove(cluster: string, conversation: string): boolean {
      // Helpers go only together with their lead, never by themselves.
      if (!records.has(cluster, conversation) || isHelper(cluster, conversation)) return false
      // The engines are stopped while the records still name the helpers: once the lead is
      // removed, they could no longer be found from here.
      for (const id of withHelpers(cluster, conversation)) if (isOurs(cluster, id)) runner.stop(id)
      records.remove(cluster, conversation)
      // Sent past `emit`, which would number this event and append it to the record that has just
      // been removed.
      options.broadcast(cluster, { type: 'conversation-removed', conversation })
      return true
    },

    planOf: (conversation: string): Plan | null => plans.current(conversation),
    clusterOf,
    leadOf: (cluster: string, conversation: string): string | null => records.lane(cluster, conversation)?.lead ?? null,
    titleOf: (cluster: string, conversation: string): string =>
      records.list(cluster).find(({ id }) => id === conversation)?.title ?? '',

    /** The operator's own answer, from the card or the box that asked. */
    answer(id: string, digest: string, approve: boolean, edits: unknown = null): Settlement {
      const isReview = approvals.get(id)?.kind === 'engine-feature'
      if (isReview && approve) questions.noteTicks(id, edits)
      const settlement = gate.answer(id, digest, approve, isReview ? null : edits)
      if (!settlement.ok) questions.forgetTicks(id)
      return settlement
    },

    // True means that the question is on its way, not that it was answered. The refusals are tried
    // in order: no engine of this cluster, a turn still running, nothing to offer.
    reviewFeatures(cluster: string, conversation: string): Outcome {
      const engine = isOurs(cluster, conversation) ? choices.entryFor(runner.engineOf(conversation))?.engine : null
      if (!engine) return { ok: false, reason: 'gone' }
      if (runner.busy(conversation)) return { ok: false, reason: 'busy' }
      const offered = questions.offeredIn(conversation, engine)
      if (!offered.length) return { ok: false, reason: 'none' }
      questions
        .review(cluster, conversation, engine, offered)
        .catch((error: unknown) => log.warn('could not review the new features:', messageOf(error)))
      return { ok: true }
    },

    setAutoStart(cluster: string, wanted: boolean): void {
      // The own entry is taken out first and put back only if wanted, so it can't be there twice.
      // With "a u1" and "b u1" stored, switching off for "a u1" leaves "b u1".
      const own = consentOn(cluster)
      const others = entriesIn('assistantAutoStart').filter((entry) => entry !== own)
      settings.set('assistantAutoStart', wanted ? [...others, own] : others)
    },

    /** The cluster's session has changed or ended: whatever worked with it stops at once. */
    teardown(cluster: string): boolean {
      // Forgetting that the cluster was seen lets the next `status` tidy it up again. The grants
      // are revoked before the engines are told to stop, so one that is slow to end has none left
      // to act with.
      seenClusters.delete(cluster)
      grants.revokeCluster(cluster)
      return runner.stopCluster(cluster)
    },
    /** The operator has signed out for good. */
    forget: (cluster: string): void => records.forgetCluster(cluster),

    /** Answers when no engine runs any more. */
    async stopAll(): Promise<void> {
      // The route is stopped last, after the runner has finished, because the engines' tool calls
      // come in through it.
      lanes.close()
      await runner.stopAll()
      await route.stop()
    },
  }
}

export type Assistant = ReturnType<typeof createAssistant>
