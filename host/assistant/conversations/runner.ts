import { MAX_MESSAGE_CHARS } from '#libs/assistant/conversations'
import type { SetupState } from '#libs/assistant/engines'
import type { NewEvent } from '#libs/assistant/events'
import { messageOf } from '#libs/values'
import { basename, join } from 'node:path'
import type { AgentHost } from '../../agents/process/types'
import type { Logger } from '../../lib/types'
import type {
  Engine,
  OperatorAnswer,
  EngineQuestion,
  EngineSession,
  RunningModel,
  SessionListener,
  SessionOptions,
  TurnContext,
} from '../engines/contract'
import type { Gate } from '../gate/gate'
import type { Grants } from '../gate/grants'
import type { Route } from './route'
import type { EngineSetup } from '../engines/setup'

const MAX_QUEUED = 5
/** How many conversations of a cluster work at once. Helpers take no place of the operator's own. */
export const MAX_LIVE = { conversations: 4, helpers: 5 }
/** A conversation's id names folders. */
const FOLDER_NAME = /^[a-z0-9][a-z0-9-]{7,63}$/

export const NO_ANSWER: OperatorAnswer = { approved: false, declined: false, features: null }

interface Message {
  text: string
  context: TurnContext
  /** The page's own id of it. */
  id: string | null
}

/** A conversation whose engine starts, runs or ends. */
interface Live {
  cluster: string
  conversation: string
  workspace: string
  engine: Engine
  isHelper: boolean
  /** Null until the process may exist. */
  session: EngineSession | null
  /** The engine has proved what it started with. */
  verified: boolean
  turnOpen: boolean
  /** It has got a message. */
  hasWorked: boolean
  /** The operator has stopped the turn, which the engine may not have heard yet, or not heeded. */
  turnStopped: boolean
  /** Its pages know that it is over, though its process may still go on. */
  endTold: boolean
  queue: Message[]
  stopping: boolean
  /** Settles once the conversation holds nothing any more: no grant, no process, no tools. */
  ended: Promise<void>
  end(): void
}

export type StartState = SetupState | 'too-many' | 'failed'
export type StartAnswer = { ok: true; conversation: string } | { ok: false; state: StartState }
export type HandOver =
  | { ok: true; queued: boolean }
  | { ok: false; reason: 'no-conversation' | 'empty' | 'queue-full' | 'engine' }

export interface RunnerOptions extends Pick<SessionOptions, 'spawn' | 'pluginDir' | 'parentEnv'> {
  /** The engine in use, and those that conversations have run on. */
  engine(): Engine | null
  engineById(id: string): Engine | null
  setupFor(id: string): Pick<EngineSetup, 'engine' | 'status'>
  /** What is handed to a session, but for what the runner itself makes. */
  sessionFor(
    cluster: string,
    engine: Engine,
    conversation: string,
  ): Pick<SessionOptions, 'tools' | 'keepFeatures' | 'allowItems' | 'preamble'>
  choiceFor(engine: Engine): Pick<SessionOptions, 'model' | 'effort'>
  /** A question of the conversation waits for the operator. */
  hasPending(conversation: string): boolean
  grants: Pick<Grants, 'issue' | 'revoke'>
  route: Pick<Route, 'start' | 'url' | 'stopIfIdle'>
  gate: Pick<Gate, 'endTurn' | 'stopTurn' | 'endConversation'>
  agentHost: Pick<AgentHost, 'endConversation'>
  /** Folders are made with their parents, for their owner alone. */
  files: { mkdir(path: string): Promise<void>; remove(path: string): Promise<void> }
  conversationsDir(cluster: string): string
  agentStateDirFor(cluster: string, conversation: string): string
  randomId(): string
  emit(cluster: string, conversation: string, event: NewEvent): void
  ask(cluster: string, conversation: string, question: EngineQuestion): Promise<OperatorAnswer>
  log: Logger
}

/** One process of an engine for each conversation at work. What a conversation has made stays when its engine ends. */
export function createRunner(options: RunnerOptions) {
  const { grants, route, gate, agentHost, files, emit, log } = options
  /** In the order of their starts. */
  const all = new Map<string, Live>()
  let isClosed = false

  const dirOf = (cluster: string, conversation: string) => join(options.conversationsDir(cluster), conversation)
  const isHeld = (live: Live): boolean => all.get(live.conversation) === live

  /** May be called again. */
  async function release(live: Live): Promise<void> {
    const { cluster, conversation } = live
    if (!isHeld(live)) return live.ended
    all.delete(conversation)
    // First: whatever the process still sends speaks for nobody.
    grants.revoke(conversation)
    gate.endConversation(conversation)
    await agentHost
      .endConversation(cluster, conversation)
      .catch((error: unknown) => log.warn('could not tell the agent the conversation ended:', messageOf(error)))
    await route.stopIfIdle()
    live.end()
  }

  function stop(conversation: string): boolean {
    const live = all.get(conversation)
    if (!live) return false
    live.stopping = true
    live.queue = []
    gate.stopTurn(conversation)
    // Now, since a process that is asked to end goes on for a while.
    grants.revoke(conversation)
    if (live.session) live.session.kill()
    else void release(live)
    return true
  }

  function handOver(live: Live, { text, context }: Message): boolean {
    const { engine, cluster } = live
    live.turnOpen = true
    live.hasWorked = true
    live.turnStopped = false
    const choice = engine.perTurnChoice ? options.choiceFor(engine) : null
    if (live.session?.send(text, context, choice)) return true
    log.warn('could not write to the engine for', cluster)
    live.turnOpen = false
    return false
  }

  /** To the next message that waits, once a turn is over. */
  function goOn(live: Live): void {
    live.turnOpen = false
    gate.endTurn(live.conversation, live.isHelper)
    const next = live.queue.shift()
    if (!next) return
    const tell = (event: NewEvent) => emit(live.cluster, live.conversation, event)
    if (handOver(live, next)) return tell({ type: 'message-started', id: next.id })
    tell({ type: 'error', code: 'engine' })
    stop(live.conversation)
  }

  function listenerFor(live: Live): SessionListener {
    const { cluster, conversation, engine } = live
    const tell = (event: NewEvent) => emit(cluster, conversation, event)
    const tellModel = ({ model, effort }: RunningModel) => tell({ type: 'engine', engine: engine.id, model, effort })
    /** A process that outlives its end, or was replaced, isn't heard. */
    const ifHeld =
      <Said extends unknown[]>(hear: (...said: Said) => void) =>
      (...said: Said): void => {
        if (isHeld(live)) hear(...said)
      }

    return {
      verified: ifHeld((running) => {
        live.verified = true
        tellModel(running)
      }),
      refused: ifHeld((reason) => {
        log.error(`the engine did not start as asked (${reason}); ending it`)
        live.verified = false
        tell({ type: 'error', code: 'engine-unchecked' })
        stop(conversation)
      }),
      choice: ifHeld(tellModel),
      events: ifHeld((events) => {
        for (const event of events) {
          tell(event as NewEvent)
          if (event.type === 'turn-done') goOn(live)
        }
      }),
      ask: async (question) =>
        isHeld(live) && !live.stopping ? options.ask(cluster, conversation, question) : NO_ANSWER,
      stderr: (bytes) => log.warn('the engine for', cluster, 'wrote', bytes, 'bytes to stderr'),
      error: (error) => log.error(`the engine for ${cluster} failed:`, messageOf(error)),
      exit: ifHeld((code) => {
        if (!live.stopping) {
          log.warn('the engine for', cluster, 'exited unexpectedly, code', code)
          // An answer that was finished has not failed.
          if (live.turnOpen) {
            tell({ type: 'error', code: 'engine' })
            tell({ type: 'turn-done', ok: false, stopped: false })
          }
        }
        if (!live.endTold) tell({ type: 'conversation-ended' })
        void release(live)
      }),
    }
  }

  const working = (cluster: string, isHelper: boolean): Live[] =>
    [...all.values()].filter((live) => live.cluster === cluster && live.isHelper === isHelper && !live.stopping)

  /** One that is done gives way: a reply to it starts it again. */
  function hasRoom(cluster: string, isHelper: boolean): boolean {
    const most = isHelper ? MAX_LIVE.helpers : MAX_LIVE.conversations
    if (working(cluster, isHelper).length >= most) {
      const idle = working(cluster, isHelper).find(
        ({ hasWorked, turnOpen, conversation }) => hasWorked && !turnOpen && !options.hasPending(conversation),
      )
      if (idle) stop(idle.conversation)
    }
    return working(cluster, isHelper).length < most
  }

  function hold(cluster: string, conversation: string, engine: Engine, isHelper: boolean): Live {
    let end!: () => void
    const ended = new Promise<void>((done) => void (end = done))
    const live: Live = {
      cluster,
      conversation,
      workspace: join(dirOf(cluster, conversation), 'workspace'),
      engine,
      isHelper,
      session: null,
      verified: false,
      turnOpen: false,
      hasWorked: false,
      turnStopped: false,
      endTold: false,
      queue: [],
      stopping: false,
      ended,
      end,
    }
    all.set(conversation, live)
    return live
  }

  async function launch(live: Live, program: { path: string; version: string }): Promise<void> {
    const { cluster, conversation, workspace, engine } = live
    const stillWanted = () => {
      if (!isHeld(live) || live.stopping) throw new Error('stopped before it had started')
    }
    await files.mkdir(workspace)
    stillWanted()
    if (!(await route.start())) throw new Error('the assistant route could not start')
    stillWanted()
    const session = engine.session({
      spawn: options.spawn,
      binary: program.path,
      version: program.version,
      ...options.sessionFor(cluster, engine, conversation),
      ...options.choiceFor(engine),
      workspace,
      dir: dirOf(cluster, conversation),
      routeUrl: route.url()!,
      token: grants.issue(conversation, cluster),
      pluginDir: options.pluginDir,
      parentEnv: options.parentEnv,
      log,
      on: listenerFor(live),
    })
    session.start()
    live.session = session
  }

  /** For a conversation that is gone for good. */
  async function forgetFiles(cluster: string, conversation: string): Promise<boolean> {
    if (!FOLDER_NAME.test(conversation)) return false
    await all.get(conversation)?.ended
    for (const folder of [dirOf(cluster, conversation), options.agentStateDirFor(cluster, conversation)])
      await files
        .remove(folder)
        .catch((error: unknown) => log.warn(`could not remove ${basename(folder)}:`, messageOf(error)))
    return true
  }

  const joined = (live: Live, cluster: string): StartAnswer =>
    live.cluster === cluster ? { ok: true, conversation: live.conversation } : { ok: false, state: 'failed' }

  return {
    /** Joins a start of the same conversation. Without an id, the conversation is a new one. */
    async start(
      cluster: string,
      wanted: string | null,
      { helper = false, engine: engineId = null }: { helper?: boolean; engine?: string | null } = {},
    ): Promise<StartAnswer> {
      const conversation = wanted || `conv-${options.randomId()}`
      const known = all.get(conversation)
      if (known) return joined(known, cluster)
      const engine = engineId === null ? options.engine() : options.engineById(engineId)
      if (!engine) return { ok: false, state: 'failed' }
      const setup = options.setupFor(engine.id)
      const program = await setup.engine()
      if (!program) return { ok: false, state: (await setup.status()).state }
      // Somebody else may have started it meanwhile.
      const other = all.get(conversation)
      if (other) return joined(other, cluster)
      if (isClosed) return { ok: false, state: 'failed' }
      if (!hasRoom(cluster, helper)) return { ok: false, state: 'too-many' }

      const live = hold(cluster, conversation, engine, helper)
      try {
        await launch(live, program)
      } catch (error) {
        log.error(`could not start the engine for ${cluster}:`, messageOf(error))
        await release(live)
        if (!wanted) await forgetFiles(cluster, conversation)
        return { ok: false, state: 'failed' }
      }
      log.info('assistant conversation started for', cluster)
      return { ok: true, conversation }
    },

    send(conversation: string, text: unknown, context: TurnContext = {}, id: string | null = null): HandOver {
      const live = all.get(conversation)
      if (!live || live.stopping) return { ok: false, reason: 'no-conversation' }
      if (typeof text !== 'string' || !text.trim()) return { ok: false, reason: 'empty' }
      const message = { text: text.slice(0, MAX_MESSAGE_CHARS), context, id }
      if (live.turnOpen) {
        if (live.queue.length >= MAX_QUEUED) return { ok: false, reason: 'queue-full' }
        live.queue.push(message)
        return { ok: true, queued: true }
      }
      return handOver(live, message) ? { ok: true, queued: false } : { ok: false, reason: 'engine' }
    },

    /** The operator's Stop. The process stays if it can end a turn for good. False: no turn runs. */
    interrupt(conversation: string): boolean {
      const live = all.get(conversation)
      if (!live?.turnOpen) return false
      const ids = live.queue.map(({ id }) => id)
      live.queue = []
      live.turnStopped = true
      if (ids.length) emit(live.cluster, conversation, { type: 'queue-cleared', ids: ids as string[] })
      gate.stopTurn(conversation)
      if (live.session?.interrupt) return live.session.interrupt()
      live.turnOpen = false
      emit(live.cluster, conversation, { type: 'turn-done', ok: false, stopped: true })
      // Not when the process has gone: the next message may be there by then, and isn't over.
      live.endTold = true
      emit(live.cluster, conversation, { type: 'conversation-ended' })
      return stop(conversation)
    },

    stop,
    forgetFiles,
    stopCluster(cluster: string): boolean {
      const own = [...all.values()].filter((live) => live.cluster === cluster)
      for (const { conversation } of own) stop(conversation)
      return own.length > 0
    },
    /** Answers when none of them lives any more. None starts after that. */
    async stopAll(): Promise<void> {
      isClosed = true
      const ends = [...all.values()].map(({ ended }) => ended)
      for (const conversation of Array.from(all.keys())) stop(conversation)
      await Promise.all(ends)
    },

    isLive: (conversation: string): boolean => all.get(conversation)?.stopping === false,
    clusterOf: (conversation: string): string | null => all.get(conversation)?.cluster ?? null,
    engineOf: (conversation: string): string | null => all.get(conversation)?.engine.id ?? null,
    whenEnded: async (conversation: string): Promise<void> => all.get(conversation)?.ended,
    workspaceFor: (conversation: string): string | null => all.get(conversation)?.workspace ?? null,
    isVerified(conversation: string): boolean {
      const live = all.get(conversation)
      return live !== undefined && live.verified && !live.stopping
    },
    busy: (conversation: string): boolean => all.get(conversation)?.turnOpen ?? false,
    /** Its engine works on a message, as the operator wants. */
    mayAct(conversation: string): boolean {
      const live = all.get(conversation)
      return live !== undefined && live.turnOpen && !live.turnStopped && !live.stopping
    },
  }
}

export type Runner = ReturnType<typeof createRunner>
