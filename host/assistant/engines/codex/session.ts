import { fieldsOf } from '#libs/values'
import type { Effort } from '#libs/assistant/engines'
import { createCleaner } from '../../gate/tool-detail'
import { childEnv } from '../child-environment'
import { isEffort } from '../contract'
import type {
  ModelChoice,
  EngineEvent,
  EngineFeature,
  EngineSession,
  RunningModel,
  SessionOptions,
  TurnContext,
} from '../contract'
import { namesOf } from '../folder-names'
import { startProgram } from '../program'
import type { Program } from '../program'
import type { Fields } from '../records'
import { BUNDLED } from '../tool-list'
import { parseVersion } from '../versions'
import { ANSWERS } from './requests'
import { createRpc } from './rpc'
import type { Rpc, RpcError } from './rpc'
import { featureFault, loadFault, serversConfigured, strangersIn, threadFault } from './start-check'
import { createCodexStream, isNotice } from './stream'
import { GREETING, modelLabel, spawnArgs, switchOffProblem, SWITCHED_OFF, threadParams, turnParams } from './wire'

const START_WITHIN_MS = 30_000
const STOP_WITHIN_MS = 5000
const MOST_PAGES = 10

/**
 * What the operator's own Codex has on, which every process is started without. Learned from what the program reports,
 * and forgotten with the end of the application.
 */
export interface Learned {
  servers: Set<string>
  features: Map<string, EngineFeature>
  /** Features that the operator doesn't want to be asked about again. */
  dismissed: Set<string>
}

interface Message {
  text: string
  context?: TurnContext
  choice?: ModelChoice | null
}

interface Turn {
  /** Its id, once Codex has answered. */
  started: Promise<unknown>
  /** The kind of step for which it was stopped. */
  unknownItem: string | null
}

/** A whole list, whatever its pages; null when it can't be read or has no end. */
async function listAll(rpc: Rpc, method: string, params: object = {}): Promise<unknown[] | null> {
  const all: unknown[] = []
  let more = {}
  for (let page = 0; page < MOST_PAGES; page++) {
    const { data, nextCursor } = fieldsOf(await rpc.request(method, { ...params, ...more }))
    if (!Array.isArray(data)) return null
    all.push(...data)
    if (typeof nextCursor !== 'string' || nextCursor === '') return all
    more = { cursor: nextCursor }
  }
  return null
}

/** One conversation with Codex, which gets no message before it has shown what it was started with. */
export function createCodexSession(options: SessionOptions, learned: Learned): EngineSession {
  const { spawn, binary, workspace, parentEnv, keepFeatures, on, log } = options
  const { features = [], items = [], requests = [] } = options.tools ?? BUNDLED.engines.codex!
  const version = parseVersion(options.version) === options.version ? options.version : null
  const known = version === null ? {} : { version }
  const keptFeatures = new Set([...features, ...keepFeatures])
  const knownItems = new Set<unknown>([...items, ...options.allowItems])
  const stream = createCodexStream({
    clean: createCleaner({ workspace, home: parentEnv.HOME }),
    isKnownItem: (type) => knownItems.has(type),
  })

  let current: { program: Program; rpc: Rpc } | null = null
  let startTimer: NodeJS.Timeout | undefined
  let hasRestarted = false
  let isVerified = false
  /** Nothing that the program says is believed any more. */
  let isOver = false
  let isKilled = false
  let thread = ''
  let held: Message | null = null
  let turn: Turn | null = null
  let shown: RunningModel = { model: '', effort: null }
  let questions = 0

  function leave(): void {
    isOver = true
    turn = null
    clearTimeout(startTimer)
    current?.rpc.close()
  }

  function refuse(reason: string): void {
    if (isOver) return
    leave()
    on.refused(reason)
  }

  // The start.

  const withoutFeatures = (): string[] => [...learned.features.keys()].filter((name) => !keepFeatures.includes(name))

  function launch(): void {
    // As they are now: other conversations go on learning.
    const switchedOff = new Set(learned.servers)
    const args = spawnArgs(options.routeUrl, { servers: switchedOff, features: withoutFeatures() })
    current?.rpc.close()
    current?.program.end()
    current = null
    const rpc = createRpc({ write: (line) => program.write(line), onNotification: hear, onRequest: answer })
    const program = startProgram(
      spawn,
      binary,
      args,
      { cwd: workspace, env: childEnv(parentEnv, options.token) },
      {
        lines: rpc.hear,
        stderr: on.stderr,
        error: on.error,
        exit(code) {
          // One that was replaced is not the conversation.
          if (current?.program !== program) return
          leave()
          on.exit(code)
        },
      },
    )
    current = { program, rpc }
    // Each wait fails once the connection is closed, so a check never outlives its process.
    checkStart(rpc, switchedOff).catch(() => refuse('the engine did not pass the start check'))
  }

  async function checkStart(rpc: Rpc, switchedOff: ReadonlySet<string>): Promise<void> {
    await rpc.request('initialize', GREETING)
    rpc.notify('initialized')
    const { account } = fieldsOf(await rpc.request('account/read', { refreshToken: false }))
    if (typeof account !== 'object' || account === null) return refuse('not signed in')

    // Before those that run are listed: a server that hangs would hold up that list for a minute.
    const configured = await serversConfigured(rpc)
    const hasStrangers = strangersIn(configured, switchedOff).length > 0
    const servers = hasStrangers ? configured : await listAll(rpc, 'mcpServerStatus/list')
    const listed = await listAll(rpc, 'experimentalFeature/list')
    const hooks = await rpc.request('hooks/list', { cwds: [workspace] })
    const plugins = await rpc.request('plugin/installed', { cwds: [workspace] })
    const loaded = loadFault({ servers, hooks, plugins }, switchedOff)
    const featured = featureFault(listed, keptFeatures)
    learn(listed)
    if (loaded || featured) {
      const isMendable = (!loaded || loaded.servers) && (!featured || featured.features)
      if (!isMendable || hasRestarted) return refuse((loaded ?? featured)!.reason)
      return restartWithout(loaded?.servers ?? [], featured?.features ?? [])
    }

    const started = await rpc.request('thread/start', threadParams(workspace, options.preamble)).catch(() => null)
    if (started === null) return refuse('the thread could not be started')
    const misplaced = threadFault(started, { folders: namesOf(workspace) })
    if (misplaced !== null) return refuse(misplaced)
    const threadId = fieldsOf(fieldsOf(started).thread).id as string
    const own = { servers: await listAll(rpc, 'mcpServerStatus/list', { threadId }), hooks, plugins }
    const ownFeatures = await listAll(rpc, 'experimentalFeature/list', { threadId })
    const added = loadFault(own, switchedOff) ?? featureFault(ownFeatures, keptFeatures)
    if (added) return refuse(`the thread loaded more than the studio started: ${added.reason}`)
    if (!isOver) begin(threadId, fieldsOf(started).model)
  }

  /** What the studio's list doesn't keep is off from the start in later conversations, also when this one keeps it. */
  function learn(listed: unknown): void {
    for (const feature of featureFault(listed, new Set(features))?.features ?? []) {
      const canLearn = switchOffProblem({ servers: [], features: [feature.name] }) === null
      if (canLearn && !SWITCHED_OFF.has(feature.name)) learned.features.set(feature.name, feature)
    }
  }

  function restartWithout(servers: readonly string[], found: readonly EngineFeature[]): void {
    const problem = switchOffProblem({ servers, features: found.map(({ name }) => name) })
    if (problem !== null) return refuse(problem)
    hasRestarted = true
    for (const name of servers) learned.servers.add(name)
    launch()
  }

  function begin(threadId: string, model: unknown): void {
    clearTimeout(startTimer)
    isVerified = true
    thread = threadId
    stream.setThread(threadId)
    shown = { model: modelLabel(options.model ?? model), effort: effortOf(options) }
    on.verified({ ...shown })
    const off = withoutFeatures().filter((name) => !learned.dismissed.has(name))
    if (off.length > 0) on.events([{ type: 'new-features', count: off.length, ...known }])
    const first = held
    held = null
    if (first) startTurn(first)
  }

  // Turns.

  function startTurn({ text, context, choice }: Message): void {
    if (choice) {
      const next = { model: choice.model === null ? shown.model : modelLabel(choice.model), effort: effortOf(choice) }
      const isSame = next.model === shown.model && next.effort === shown.effort
      shown = next
      if (!isSame) on.choice({ ...next })
    }
    const started = current!.rpc.request('turn/start', turnParams(thread, text, context, choice))
    const mine: Turn = { started, unknownItem: null }
    turn = mine
    started.catch(({ code }: RpcError) => {
      if (turn !== mine) return
      turn = null
      log.warn(`the engine would not start a turn (${code ?? 'no code'})`)
      on.events([
        { type: 'error', code: 'engine' },
        { type: 'turn-done', ok: false, stopped: false },
      ])
    })
  }

  /** Once Codex has said which turn it is. One that goes on all the same ends with the program. */
  async function stopTurn(mine: Turn): Promise<void> {
    const force = (): void => {
      if (turn === mine) current?.program.end()
    }
    setTimeout(force, STOP_WITHIN_MS).unref()
    try {
      const answered = fieldsOf(fieldsOf(await mine.started).turn).id
      if (turn !== mine) return
      await current?.rpc.request('turn/interrupt', { threadId: thread, turnId: stream.turn() ?? answered })
    } catch {
      force()
    }
  }

  function hear(method: string, params: Fields): void {
    if (!isVerified || isOver) return
    const events: EngineEvent[] = []
    for (const event of stream.read(method, params)) {
      if (!isNotice(event)) events.push(event)
      else if (event.type === 'turn-failed') log.warn("the engine's turn failed:", event.why)
      else events.push(...stopForItem(event.item))
    }
    const ended = events.some(({ type }) => type === 'turn-done') ? turn : null
    if (ended) turn = null
    if (events.length > 0) on.events(events)
    // Only now: the end of a turn takes its questions back.
    if (ended?.unknownItem) void askToAllow(ended.unknownItem)
  }

  /** The step runs already, so nobody can be asked before. */
  function stopForItem(item: string): EngineEvent[] {
    if (turn?.unknownItem) return []
    log.warn(`Codex started an item type the tool list does not name (${item}); the turn is stopped`)
    if (turn) {
      turn.unknownItem = item
      void stopTurn(turn)
    }
    return [{ type: 'error', code: 'engine-new-tool', item, ...known }]
  }

  async function askToAllow(item: string): Promise<void> {
    if (item === 'other') return
    const facts = { engine: 'codex', version, item } as const
    const { approved } = await on.ask({ kind: 'engine-item', facts, key: { item } }).catch(() => ({ approved: false }))
    if (approved) knownItems.add(item)
  }

  // What Codex asks.

  async function answer(method: string, params: Fields): Promise<object> {
    const answers = ANSWERS.get(method)
    if (!answers) {
      const name = /^[a-z][\w/]{0,80}$/i.test(method) ? method : 'other'
      log.warn('Codex asked something the studio has no answer for:', name)
      if (isVerified && !isOver) on.events([{ type: 'error', code: 'engine-new-request', ...known }])
      throw new Error(`${name} is not supported`)
    }
    const { no, yes, isAllowed } = answers
    // Another agent's thread gets no yes.
    if (!yes || !isVerified || params.threadId !== thread) return no
    if (!requests.includes(method)) {
      const facts = { engine: 'codex', version, method } as const
      const key = { method, call: ++questions }
      const { approved } = await on.ask({ kind: 'engine-request', facts, key }).catch(() => ({ approved: false }))
      if (!approved || isOver) return no
    }
    // Also after the operator's yes.
    return isAllowed!(params, { workspace, changesOf: stream.changesOf }) ? yes : no
  }

  return {
    start() {
      const problem = switchOffProblem({ servers: learned.servers, features: withoutFeatures() })
      if (problem !== null) return void setImmediate(refuse, problem)
      launch()
      startTimer = setTimeout(refuse, START_WITHIN_MS, 'the engine did not answer')
    },
    send(text, context, choice) {
      if (isOver) return false
      if (isVerified) startTurn({ text, context, choice })
      else held = { text, context, choice }
      return true
    },
    // Without an interrupt: code that the model has set running goes on after it, into the next turn.
    kill() {
      leave()
      if (current) current.program.end()
      else if (!isKilled) setImmediate(on.exit, null)
      isKilled = true
    },
  }
}

const effortOf = ({ effort }: ModelChoice): Effort | null => (isEffort(effort) ? effort : null)
