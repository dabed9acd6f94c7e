import type { AssistantStatus, EngineAnswer } from '#libs/assistant/engines'
import type { AssistantEvent, AssistantEventType, NewEvent, Plan, StoredEvent } from '#libs/assistant/events'
import type { ConversationSummary, Outcome, PageContext, SendResult } from '#libs/assistant/conversations'
import { messageOf } from '#libs/values'
import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentHost } from '../../agents/process/types'
import type { Settings } from '../../lib/settings'
import { createTurns } from '../../lib/turns'
import type { Logger } from '../../lib/types'
import { createResults } from '../answers/results'
import { createApprovals, type Settlement } from '../approvals/ledger'
import type { EngineTools, Environment, Spawn, TurnContext } from '../engines/contract'
import { createSourceTools } from '../engines/source-tools'
import { createGate } from '../gate/gate'
import { createGrants } from '../gate/grants'
import { scrubHidden } from '../gate/hidden-text'
import { createPlans } from '../gate/plans'
import { createClusterReads } from '../gate/cluster-reads'
import { STOPPED } from '../gate/runs'
import { createEngineChoice, type EngineEntry, type WantedChoice } from './engine-choice'
import { createEngineQuestions } from './engine-questions'
import { engineLines, preambleFor } from './preamble'
import { createRecords, type RecordFiles } from './records'
import { createRoute } from './route'
import { createRunner, type HandOver, type Runner, type RunnerOptions } from './runner'

type NotStarted = Extract<SendResult, { state: string }>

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
  blueprintTitle(cluster: string, blueprint: string): Promise<string | null>
  recordFiles: RecordFiles
  files: RunnerOptions['files']
  now?: () => number
  log: Logger
}

/** The Assistant as its pages, its questions and the end of a session reach it. */
export function createAssistant(options: AssistantOptions) {
  const { agentHost, settings, clusterDirFor, log, now = Date.now } = options
  const randomId = () => randomBytes(8).toString('hex')
  const letters = [...randomBytes(2)].map((byte) => String.fromCodePoint(97 + (byte % 26))).join('')

  const grants = createGrants()
  const approvals = createApprovals({ now })
  const plans = createPlans({ now })
  const results = createResults({ run: letters })
  const freshNext = new Set<string>()
  const toldFeatures = new Set<string>()
  const seenClusters = new Set<string>()
  const inTurn = createTurns()

  const records = createRecords({
    files: options.recordFiles,
    dirFor: (cluster) => join(clusterDirFor(cluster), 'assistant-history'),
    userOf(cluster) {
      const { user, username } = options.userOf(cluster)
      return user || username
    },
    onDrop(cluster, conversation) {
      results.forget(conversation)
      void runner.forgetFiles(cluster, conversation)
    },
    now,
    log,
  })
  const isHelper = (cluster: string, conversation: string): boolean => records.lane(cluster, conversation) !== null

  function emit(cluster: string, conversation: string, event: NewEvent): void {
    const stamped = { ...event, at: now(), n: records.nextNumber(cluster, conversation) }
    records.append(cluster, conversation, stamped, PERSIST_ON.has(event.type))
    options.broadcast(cluster, { ...stamped, conversation })
  }
  const emitHere = (conversation: string, event: NewEvent): void => {
    const cluster = runner.clusterOf(conversation)
    if (cluster) emit(cluster, conversation, event)
  }

  const workspaceFor = (conversation: string): string => runner.workspaceFor(conversation) ?? ''
  const autoStart = (cluster: string): boolean => hostsIn('assistantAutoStart').includes(cluster)
  const choices = createEngineChoice({ entries: options.engines, settings, runner: () => runner, isHelper })
  const questions = createEngineQuestions({ approvals, runner: () => runner, emit, freshNext })

  const gate = createGate({
    agentHost,
    plans,
    approvals,
    results,
    workspaceFor,
    ...createClusterReads({
      agentHost,
      workspaceFor,
      usernameOf: (cluster) => options.userOf(cluster).username || null,
      now,
    }),
    autoStart,
    beforeWrite: options.beforeWrite,
    blueprintTitle: options.blueprintTitle,
    studioTools: () => null,
    engineTools({ conversation }) {
      const reads = choices.entryFor(runner.engineOf(conversation))?.engine.fileTools
      const workspace = runner.workspaceFor(conversation)
      return reads === 'studio' && workspace ? createSourceTools({ workspace, pluginDir: options.pluginDir }) : null
    },
    helperRules: () => null,
    laneOn: () => null,
    onCreated: () => {},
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
    async callTool(grant, name, args) {
      // Until then nobody knows what the engine was started with.
      if (!runner.isVerified(grant.conversation))
        throw new Error('The assistant is still starting. Try again in a moment.')
      // An engine may go on after a stop, or between two messages.
      if (!runner.mayAct(grant.conversation)) throw new Error(STOPPED)
      return gate.callTool(grant, name, args)
    },
  })

  /** Passes an engine's event on, and notes what it means for the next message. */
  function hearEngine(cluster: string, conversation: string, event: NewEvent): void {
    if (event.type === 'new-features') {
      if (toldFeatures.has(conversation)) return
      toldFeatures.add(conversation)
    }
    if (event.type === 'error' && event.code === 'signed-out')
      choices.entryFor(runner.engineOf(conversation))?.setup.forgetSignIn()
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
    engine: () => choices.chosenEntry().engine,
    engineById: (id) => choices.entryFor(id)?.engine ?? null,
    setupFor: (id) => choices.entryFor(id)!.setup,
    sessionFor: (cluster, engine, conversation) => ({
      tools: options.toolListFor(engine.id),
      ...questions.allowedIn(conversation),
      preamble: preambleFor(cluster, options.instructionNotes, engineLines(engine, options.pluginDir)),
    }),
    choiceFor: ({ id }) => choices.choiceFor(choices.entryFor(id)!),
    hasPending: (conversation) => approvals.pendingFor(conversation).length > 0,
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

  function hostsIn(key: string): string[] {
    const stored = settings.get(key)
    return Array.isArray(stored) ? stored.filter((host) => typeof host === 'string') : []
  }
  function setHost(key: string, cluster: string, wanted: boolean): void {
    const others = hostsIn(key).filter((host) => host !== cluster)
    settings.set(key, wanted ? [...others, cluster] : others)
  }
  const isOff = (cluster: string): boolean => hostsIn('assistantOff').includes(cluster)

  /** Once in a run for each cluster. */
  function letGoOfOld(cluster: string): void {
    if (seenClusters.has(cluster)) return
    seenClusters.add(cluster)
    for (const { id, updatedAt } of records.list(cluster))
      if (now() - updatedAt > KEPT_MS && !runner.isLive(id)) void runner.forgetFiles(cluster, id)
  }

  const isOurs = (cluster: string, conversation: string): boolean =>
    runner.isLive(conversation) && runner.clusterOf(conversation) === cluster

  /** Ends a process that may not take the next message. */
  async function makeWay(conversation: string): Promise<void> {
    if (runner.busy(conversation)) return
    const chosen = choices.storedEntry()?.engine.id
    const isOther = runner.isLive(conversation) && chosen !== undefined && runner.engineOf(conversation) !== chosen
    const isStale = freshNext.delete(conversation)
    if (isStale) await options.refreshToolList()
    if ((isOther || isStale) && !runner.busy(conversation)) runner.stop(conversation)
  }

  async function startEngine(cluster: string, conversation: string, context: TurnContext): Promise<NotStarted | null> {
    await runner.whenEnded(conversation)
    const hasPast = !records.isEmpty(cluster, conversation)
    const started = await runner.start(cluster, conversation)
    if (!started.ok) return { ok: false, state: started.state as Exclude<typeof started.state, 'ready'> }
    if (!choices.storedEntry()) choices.settleOn(runner.engineOf(conversation)!)
    if (hasPast) context.recap = records.recap(cluster, conversation)
    return null
  }

  /** Starts the engine where none runs, and hands it the message. */
  async function handOver(
    cluster: string,
    conversation: string,
    { text, turn, messageId }: { text: string; turn: TurnContext; messageId: string | null },
  ): Promise<HandOver | NotStarted> {
    if (!choices.storedEntry() && !choices.hasLooked()) await choices.states()
    await makeWay(conversation)
    // So that a stored model is on the list before the choice is read.
    await (choices.entryFor(runner.engineOf(conversation)) ?? choices.chosenEntry()).catalog.list()
    const refused = runner.isLive(conversation) ? null : await startEngine(cluster, conversation, turn)
    if (refused) return refused
    if (records.has(cluster, conversation)) return runner.send(conversation, text, turn, messageId)
    // It was removed meanwhile, or somebody else has signed in.
    runner.stop(conversation)
    return { ok: false, reason: 'no-conversation' }
  }

  return {
    async status(cluster: string): Promise<AssistantStatus> {
      letGoOfOld(cluster)
      const engines = await choices.states()
      const engine = await choices.engineChoice()
      const { state, reason } = engines.find(({ id }) => id === engine.id)!
      return { state, ...(reason && { reason }), off: isOff(cluster), autoStart: autoStart(cluster), engine, engines }
    },

    setEngine: (cluster: string, conversation: string | null, wanted: WantedChoice): Promise<EngineAnswer> =>
      choices.setEngine(cluster, conversation, wanted),

    list: (cluster: string): ConversationSummary[] =>
      records
        .list(cluster)
        .filter(({ helperOf }) => !helperOf)
        .map((summary) => ({
          ...summary,
          live: runner.isLive(summary.id),
          busy: runner.busy(summary.id),
          waiting: approvals.pendingFor(summary.id).length > 0,
        })),

    /** Without a conversation it begins one. */
    async send(
      cluster: string,
      wanted: string | null,
      said: string,
      page: PageContext = {},
      messageId: string | null = null,
    ): Promise<SendResult> {
      if (isOff(cluster)) return { ok: false, state: 'off' }
      if (wanted && !records.has(cluster, wanted)) return { ok: false, reason: 'no-conversation' }
      const { text, removed } = scrubHidden(said)
      if (!text.trim()) return { ok: false, reason: 'empty', ...(wanted && { conversation: wanted }) }
      const conversation = wanted ?? records.create(cluster, `conv-${randomId()}`)
      const { attachments: _attachments, ...context }: PageContext = page
      const message = { text, turn: context as TurnContext, messageId }
      // One after the other: those that come while an engine starts wait for it.
      const taken = await inTurn(() => handOver(cluster, conversation, message), conversation)
      if (!taken.ok) {
        if (!('state' in taken)) return { ...taken, conversation }
        if (!wanted) records.remove(cluster, conversation)
        return taken
      }

      if (removed) log.warn('took', removed, 'hidden characters out of a message for', cluster)
      const { queued } = taken
      emit(cluster, conversation, {
        type: 'user-message',
        id: messageId,
        text,
        queued,
        ...(removed > 0 && { hidden: removed }),
      })
      return { ok: true, queued, conversation }
    },

    history: (cluster: string, conversation: string): StoredEvent[] => records.events(cluster, conversation),

    /** False: there was nothing to stop. */
    stopTurn(cluster: string, conversation: string): boolean {
      if (!records.has(cluster, conversation)) return false
      if (isOurs(cluster, conversation) && runner.interrupt(conversation)) return true
      // An engine can ask after its turn has ended.
      return gate.stopTurn(conversation) > 0
    },

    remove(cluster: string, conversation: string): boolean {
      if (!records.has(cluster, conversation) || isHelper(cluster, conversation)) return false
      if (isOurs(cluster, conversation)) runner.stop(conversation)
      records.remove(cluster, conversation)
      options.broadcast(cluster, { type: 'conversation-removed', conversation })
      return true
    },

    planOf: (conversation: string): Plan | null => plans.current(conversation),
    clusterOf: runner.clusterOf,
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

    setAutoStart: (cluster: string, wanted: boolean): void => setHost('assistantAutoStart', cluster, wanted),

    /** The cluster's session has changed or ended: whatever worked with it stops at once. */
    teardown(cluster: string): boolean {
      grants.revokeCluster(cluster)
      return runner.stopCluster(cluster)
    },
    /** The operator has signed out for good. */
    forget: (cluster: string): void => records.forgetCluster(cluster),

    /** Answers when no engine runs any more. */
    async stopAll(): Promise<void> {
      await runner.stopAll()
      await route.stop()
    },
  }
}

export type Assistant = ReturnType<typeof createAssistant>
