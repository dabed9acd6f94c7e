import type { AgentAccessStatus } from '#libs/records'
import { isSafeHost } from '#libs/safe-host'
import { fieldsOf, isObject, messageOf, textOf } from '#libs/values'
import { createServer } from 'node:http'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Settings } from '../../lib/settings'
import { createTurns } from '../../lib/turns'
import type { Logger } from '../../lib/types'
import { mergeTools, type StudioTools } from '../pictures/studio-tools'
import type { AgentHost, CallContext, ToolDefinition, ToolResult } from '../process/types'
import type { Audit } from './audit'
import { connectionDetails, endpointOf } from './connection-details'
import type { Credentials } from './credentials'
import { byClusterPath, createRequestHandler } from './http'
import { createProtocol } from './protocol'
import { ownProgramsOnly } from './own-program'
import type { Knowledge, PromptSource } from './protocol'
import type { ToolCache } from './tool-cache'

const SETTINGS_KEY = 'mcp'
/** Far more than agents need. Without a limit, any program of the machine could use up this process's file handles. */
const MAX_CONNECTIONS = 500

export interface McpSurface {
  status(): AgentAccessStatus
  /** These four answer false for a change that could not be kept. */
  allowCluster(host: unknown): boolean
  denyCluster(host: unknown): boolean
  enable(): Promise<boolean>
  disable(): Promise<boolean>
  /** Gives shares without an owner to the user who is signed in there, and notes that user by the surest name. */
  ownShares(): void
  /** Listens again when it did so in the last run. */
  restore(): Promise<boolean>
  /** Makes a new token: whoever has the old one is refused from now on. */
  rotateToken(): boolean
  /** The connection details for the clipboard. Null: nobody could connect with them. */
  clientConfig(cluster: string): string | null
  stop(): Promise<void>
}

interface Choices {
  enabled: boolean
  /** 0: none was chosen yet. */
  port: number
  clusters: string[]
  /**
   * For each shared cluster, the user who shared it, by the surest name. Agents don't get the rights of others who sign
   * in there, or to another cluster at its address. Empty: nobody was signed in, or the share is older than this field.
   */
  sharers: Record<string, string>
}

/** The stored choices. Every program of the operator can write that file, so only sound values pass. */
function readChoices(stored: unknown): Choices {
  const { enabled, port, clusters, sharers } = fieldsOf(stored)
  const hosts = Array.isArray(clusters) ? clusters.filter(isSafeHost).map((host) => host.toLowerCase()) : []
  return {
    enabled: enabled === true,
    port: Number.isInteger(port) && Number(port) >= 1 && Number(port) <= 65535 ? Number(port) : 0,
    clusters: [...new Set(hosts)],
    sharers: Object.fromEntries(hosts.map((host) => [host, isObject(sharers) ? textOf(sharers[host]) : ''])),
  }
}

const instructionsFor = (cluster: string): string =>
  `These tools act on the Kelm cluster ${cluster}, through the session Kelm Studio is already signed in with.
The cluster is fixed by the URL you connected to. There is no tool to switch clusters here; connect to a different /mcp/<host> endpoint instead.
Writes go through the same gates as in the studio: stage first, verify, then publish.

The tools alone do not tell you how to sequence them. Before authoring, editing, debugging or documenting a flow, load the matching PROMPT this server exposes (prompts/list) — they are Kelm's own operating instructions and they assume you have them. For conceptual grounding use search_docs and get_doc, or read the kelm-knowledge:// resources.`

/**
 * The door for agents of other programs on this machine. It is shut until the operator opens it, opens for the clusters
 * that they shared alone, and leads to the tools that the studio's own pages have.
 */
export function createMcpSurface({
  settings,
  credentials,
  namesOf,
  agentHost,
  audit,
  toolCache,
  knowledge,
  prompts,
  studioTools,
  driving,
  callContext = () => ({}),
  appVersion,
  now = Date.now,
  log,
}: {
  settings: Settings
  credentials: Credentials
  /** The names of the user who is signed in to the cluster, the surest first. Empty: nobody is, or nobody knows. */
  namesOf(cluster: string): readonly string[]
  agentHost: Pick<AgentHost, 'listTools' | 'callTool'>
  audit: Audit
  toolCache: ToolCache
  knowledge?: Knowledge
  prompts?: PromptSource<string>
  studioTools?: StudioTools
  driving?: { toolCalled(host: string, tool: string): void }
  /** What an agent may use of this machine while it works on the cluster. */
  callContext?(cluster: string): CallContext
  appVersion: string
  now?: () => number
  log: Logger
}): McpSurface {
  let server: Server | null = null
  let port: number | null = null
  let lastError: string | null = null
  /** The latest choice could not be written down, so the one before it still holds. */
  let isUnsaved = false

  /** The calls under way, each with the cluster that it works on. */
  const running = new Map<AbortController, string>()
  /** A call ends with what let it in: what it hasn't sent by then is never sent. */
  function endCalls(isOver: (cluster: string) => boolean = () => true): void {
    for (const [ending, cluster] of running) if (isOver(cluster)) ending.abort()
  }

  const choices = (): Choices => readChoices(settings.get(SETTINGS_KEY))
  function choose(change: Partial<Choices>): boolean {
    isUnsaved = !settings.set(SETTINGS_KEY, { ...choices(), ...change })
    return !isUnsaved
  }
  function shared(): string[] {
    const { clusters, sharers } = choices()
    return clusters.filter((host) => {
      const names = namesOf(host)
      return !sharers[host] || names.length === 0 || names.includes(sharers[host])
    })
  }
  const isAllowed = (host: string): boolean => shared().includes(host.toLowerCase())

  async function listTools(cluster: string): Promise<ToolDefinition[]> {
    try {
      const tools = await agentHost.listTools(cluster)
      toolCache.remember(tools)
      return mergeTools(tools, studioTools)
    } catch (error) {
      const known = toolCache.recall()
      if (known) log.warn('serving the cached tool surface for', cluster, 'because listing failed:', messageOf(error))
      else if (studioTools)
        log.warn('no agent tools for', `${cluster}:`, messageOf(error), '- serving studio tools only')
      else throw error
      return mergeTools(known, studioTools)
    }
  }

  async function callTool(cluster: string, tool: string, args: unknown): Promise<ToolResult> {
    const start = now()
    // Recorded before the answer leaves: work that was done counts even when its answer never arrives.
    const record = (ok: boolean, error?: string) => audit.record({ cluster, tool, ok, ms: now() - start, args, error })
    driving?.toolCalled(cluster, tool)
    const ending = new AbortController()
    running.set(ending, cluster)
    try {
      const result = studioTools?.has(tool)
        ? await studioTools.call(cluster, tool, args)
        : await agentHost.callTool(cluster, tool, args, { ...callContext(cluster), signal: ending.signal })
      // A tool that refuses, fails or is stopped answers that, too.
      record(!result.isError)
      return result
    } catch (error) {
      record(false, messageOf(error))
      throw error
    } finally {
      running.delete(ending)
    }
  }

  const serverInfo = { name: 'kelm-studio', version: appVersion }
  const onRequest = createRequestHandler({
    handle: createProtocol({ listTools, callTool, serverInfo, instructionsFor, knowledge, prompts }).handle,
    authenticate: byClusterPath({ tokenFor: credentials.token, clusterAllowed: isAllowed }),
    portFor: () => port,
    log,
  })

  const listen = (wanted: number): Promise<Server> =>
    new Promise((resolve, reject) => {
      const opening = ownProgramsOnly(createServer(onRequest))
      // Longer than clients leave a connection idle: one that closes under a call looks like a failed tool.
      opening.keepAliveTimeout = 75_000
      opening.maxConnections = MAX_CONNECTIONS
      opening.once('error', reject)
      // Without an address it would be open to the network.
      opening.listen(wanted, '127.0.0.1', () => {
        opening.off('error', reject)
        opening.on('error', (error) => {
          lastError = error.message
          log.error('MCP surface error:', lastError)
        })
        resolve(opening)
      })
    })

  async function start(): Promise<boolean> {
    if (server) return true
    // Clients are told the port once, so it stays the same where it can.
    const wanted = choices().port
    try {
      server = await listen(wanted).catch((error: unknown) => {
        if (!wanted) throw error
        log.warn('MCP port', wanted, `is not available (${messageOf(error)}), asking the OS for another`)
        // Clients have sent the token to whoever has the port, and need new details in any case.
        credentials.rotate()
        return listen(0)
      })
    } catch (error) {
      lastError = messageOf(error)
      log.error('MCP surface could not start:', lastError)
      return false
    }
    port = (server.address() as AddressInfo).port
    lastError = null
    if (port !== wanted) choose({ port })
    log.info(`MCP surface listening on 127.0.0.1:${port} (loopback only, bearer token required)`)
    return true
  }

  async function stop(): Promise<void> {
    endCalls()
    if (!server) return
    const closing = server
    server = port = null
    const closed = new Promise((resolve) => closing.close(resolve))
    // Clients keep their connections open as long as they run, and `close` waits for all of them.
    closing.closeAllConnections()
    await closed
    log.info('MCP surface stopped')
  }

  /** Starts and stops wait for each other, so that each acts on what the one before it left. */
  const inTurn = createTurns()

  return {
    status() {
      const { enabled } = choices()
      const url = port === null ? null : endpointOf(port)
      return {
        enabled,
        running: server !== null,
        port,
        url,
        clusters: shared(),
        auditPath: audit.path(),
        lastError: isUnsaved ? 'the last change could not be saved' : lastError,
      }
    },

    allowCluster(named) {
      if (!isSafeHost(named)) return false
      const host = named.toLowerCase()
      if (isAllowed(host)) return true
      const { clusters, sharers } = choices()
      const isKept = choose({ clusters: [...clusters, host], sharers: { ...sharers, [host]: namesOf(host)[0] ?? '' } })
      if (isKept) log.info('exposed', host, 'to external agents')
      return isKept
    },
    denyCluster(named) {
      if (typeof named !== 'string') return false
      const host = named.toLowerCase()
      if (!isAllowed(host)) return true
      const isKept = choose({ clusters: choices().clusters.filter((shared) => shared !== host) })
      endCalls((cluster) => cluster === host)
      if (isKept) log.info('withdrew', host, 'from external agents')
      return isKept
    },

    ownShares() {
      const { sharers } = choices()
      const owned = Object.fromEntries(shared().map((host) => [host, namesOf(host)[0] ?? textOf(sharers[host])]))
      if (Object.keys(owned).some((host) => owned[host] !== sharers[host]))
        choose({ sharers: { ...sharers, ...owned } })
      endCalls((cluster) => !isAllowed(cluster))
    },

    restore: async () => choices().enabled && inTurn(start),
    enable: async () => choose({ enabled: true }) && inTurn(start),
    async disable() {
      const isKept = choose({ enabled: false })
      // The door shuts all the same, and at once: one that is still opening would be waited for.
      endCalls()
      await inTurn(stop)
      return isKept
    },
    stop: () => inTurn(stop),

    rotateToken() {
      credentials.rotate()
      endCalls()
      log.info('MCP bearer token rotated; existing clients must be reconfigured')
      return true
    },
    clientConfig: (cluster) =>
      port !== null && isAllowed(cluster) ? connectionDetails(cluster, port, credentials.token()) : null,
  }
}
