import { clusterOriginFor } from '#libs/cluster-origin'
import { isObject } from '#libs/values'
import { dirname, join } from 'node:path'
import { cacheDirFor } from '../../clusters/cache/cache-paths'
import { conversationKey, needsExplicitBlueprint } from './conversation'
import { pinPaths } from './path-pins'
import { startAgentProcess } from './start-process'
import type { AgentHost, AgentHostOptions, AgentProcess, AgentReply, AgentRequest } from './types'
import { windowsDirectory, windowsEnv, windowsParentEnv } from './windows-environment'

/** Long enough for a publish or a wide search on a slow cluster: to cut off real work does more harm than to wait. */
export const CALL_TIMEOUT_MS = 120_000
const RESPAWN_BACKOFF_MS = 2000
const MAX_CONSECUTIVE_FAILURES = 3
const ENV_ALLOWLIST = ['PATH', 'HOME', 'USERPROFILE', 'TMPDIR', 'TEMP', 'TMP', 'LANG', 'LC_ALL']

type Reply = Extract<AgentReply, { ok: true }>
interface Waiter {
  resolve(reply: Reply): void
  reject(error: Error): void
}

/** The state of a cluster's agent. It outlives each process; only `stop` forgets it. */
interface Agent {
  child: AgentProcess | null
  ready: boolean
  pending: Map<unknown, Waiter>
  restarts: number
  lastError: string | null
  /** Processes in a row that ended, since the last one that got ready. */
  failures: number
  lastDeathAt: number | null
}

export function createAgentHost(options: AgentHostOptions): AgentHost {
  const { entryPath, userDataPath, vault, fetch, log, start = startAgentProcess } = options
  const { platform = process.platform, parentEnv = process.env, callTimeoutMs = CALL_TIMEOUT_MS } = options
  const { windowsDir = platform === 'win32' ? windowsDirectory() : null, now = () => performance.now() } = options
  const agents = new Map<string, Agent>()
  let nextId = 0

  const inherited = (): Record<string, string> => {
    if (platform === 'win32') return windowsEnv(windowsParentEnv({ env: parentEnv, windowsDir, home: '' }))
    return Object.fromEntries(
      ENV_ALLOWLIST.flatMap((name) => {
        const value = parentEnv[name]
        return value === undefined ? [] : [[name, value]]
      }),
    )
  }

  /** Everything that a process gets to see. The token stands in its environment and nowhere else. */
  const environmentFor = (host: string, token: string) => {
    const cacheDir = cacheDirFor(userDataPath, host)
    const origin = clusterOriginFor(host)
    if (cacheDir === null || origin === null) throw new Error(`invalid cluster host: ${host}`)
    const folder = join(dirname(cacheDir), 'agent-state')
    const env: Record<string, string> = {
      ...inherited(),
      KELM_BASE_URL: origin,
      KELM_TOKEN: token,
      KELM_CACHE_DIR: cacheDir,
      KELM_STATE_DIR: folder,
      // The sync fills the cache; a second one would race it.
      KELM_POLL: 'off',
    }
    return { env, folder, origin }
  }

  const rejectAll = (agent: Agent, message: string): void => {
    const waiters = [...agent.pending.values()]
    agent.pending.clear()
    for (const { reject } of waiters) reject(new Error(message))
  }

  const died = (agent: Agent, message: string): void => {
    Object.assign(agent, { child: null, ready: false, lastError: message, lastDeathAt: now() })
    agent.failures++
    rejectAll(agent, message)
  }

  const hear = (host: string, agent: Agent, message: unknown): void => {
    if (!isObject(message)) return
    if (message.kind === 'ready') {
      agent.ready = true
      agent.failures = 0
    } else if (message.kind === 'fatal') {
      const { child } = agent
      log.error('agent for', host, 'reported fatal:', message.error)
      died(agent, String(message.error))
      child?.kill()
    } else if ('id' in message) {
      const waiter = agent.pending.get(message.id)
      if (!waiter) log.warn('agent for', host, 'sent a reply for an id nothing is waiting on:', message.id)
      else if (message.ok === true) waiter.resolve(message as Reply)
      else waiter.reject(new Error(String(message.error || `agent call failed for ${host}`)))
    }
  }

  /** The cluster's agent with a process, which may still be starting: the port keeps what is sent meanwhile. */
  const ensureAgent = (host: string): Agent & { child: AgentProcess } => {
    const known = agents.get(host)
    if (known?.child) return known as Agent & { child: AgentProcess }
    if (known) {
      const resting = known.lastDeathAt !== null && now() - known.lastDeathAt < RESPAWN_BACKOFF_MS
      if (resting || known.failures >= MAX_CONSECUTIVE_FAILURES) throw new Error(known.lastError ?? 'agent crashed')
    }
    const token = vault.get(host)?.token
    if (!token) throw new Error(`no session for ${host}`)
    const surroundings = environmentFor(host, token)

    const fresh = { child: null, ready: false, restarts: 0, lastError: null, failures: 0, lastDeathAt: null }
    const agent: Agent = known ?? { ...fresh, pending: new Map() }
    if (known) log.info('respawning agent for', host, '- restart #' + ++agent.restarts)
    else log.info('spawning agent for', host)

    // A process that was killed may still deliver, while its successor runs.
    const isCurrent = (): boolean => agent.child === child
    const child = start({
      name: `kelm-agent-${host}`,
      entryPath,
      ...surroundings,
      fetch,
      onMessage: (message) => isCurrent() && hear(host, agent, message),
      onExit(code) {
        if (!isCurrent()) return
        log.warn('agent for', host, 'exited unexpectedly, code', code, 'at', new Date().toISOString())
        died(agent, `agent crashed (exit code ${code})`)
      },
    })
    agents.set(host, agent)
    return Object.assign(agent, { child, ready: false })
  }

  const send = (host: string, request: AgentRequest, signal?: AbortSignal): Promise<Reply> =>
    new Promise((resolve, reject) => {
      const { child, pending } = ensureAgent(host)
      const id = nextId++
      const cancel = (): void => {
        try {
          child.post({ kind: 'cancel', target: id })
        } catch {
          // The process is gone, and the call with it.
        }
      }
      const settled = (): void => {
        pending.delete(id)
        clearTimeout(timer)
        signal?.removeEventListener('abort', cancel)
      }
      const waiter: Waiter = {
        resolve: (reply) => (settled(), resolve(reply)),
        reject: (error) => (settled(), reject(error)),
      }
      pending.set(id, waiter)
      // The process goes on: others may be waiting for it, and work that has begun should end.
      const giveUp = (): void => {
        log.warn('agent for', host, 'did not answer within', `${callTimeoutMs}ms; giving up on that call`)
        waiter.reject(new Error(`the agent for ${host} did not answer within ${callTimeoutMs / 1000} seconds`))
      }
      const timer = callTimeoutMs > 0 ? setTimeout(giveUp, callTimeoutMs).unref() : undefined
      try {
        child.post({ ...request, id })
      } catch (error) {
        return waiter.reject(error as Error)
      }
      if (signal?.aborted) cancel()
      else signal?.addEventListener('abort', cancel, { once: true })
    })

  const stop = (named: string): void => {
    const host = named.toLowerCase()
    const agent = agents.get(host)
    if (!agent) return
    agents.delete(host)
    const { child } = agent
    Object.assign(agent, { child: null, ready: false })
    if (child) {
      log.info('stopping agent for', host)
      child.kill()
    }
    rejectAll(agent, 'agent stopped')
  }

  return {
    // All that can be refused is refused before a process with a token is started for it.
    async callTool(host, name, given, { surface = 'renderer', roots = [], conversation, signal } = {}) {
      const pinned = pinPaths({ name, args: given, surface, roots })
      if (!pinned.ok) throw new Error(pinned.error)
      const { args } = pinned
      const request: AgentRequest = { kind: 'call', name, args }
      if (conversation !== undefined && conversation !== null) {
        const key = conversationKey(conversation)
        if (key === null) throw new Error('not a conversation key')
        if (needsExplicitBlueprint(name, args)) {
          throw new Error(
            `${name} has to name the blueprint it acts on (blueprintGuid). Inside a conversation there is no "pending draft" to fall back to.`,
          )
        }
        request.conversation = key
      }
      return (await send(host.toLowerCase(), request, signal)).result!
    },

    listTools: async (host) => (await send(host.toLowerCase(), { kind: 'list' })).tools!,

    async endConversation(named, conversation) {
      const host = named.toLowerCase()
      const key = conversationKey(conversation)
      if (key === null || !agents.get(host)?.child) return false
      return (await send(host, { kind: 'forget', conversation: key })).forgotten === true
    },

    stop,
    stopAll: () => [...agents.keys()].forEach(stop),

    status(host) {
      const agent = agents.get(host.toLowerCase())
      if (!agent) return { running: false, ready: false, restarts: 0, lastError: null }
      const { child, ready, restarts, lastError } = agent
      return { running: child !== null, ready, restarts, lastError }
    },
  }
}
