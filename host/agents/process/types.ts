import type { SessionRecord } from '#libs/records'
import type { Logger } from '../../lib/types'

/** One tool as agents see it listed, in the shape of the Model Context Protocol. */
export interface ToolDefinition {
  name: string
  description: string
  /** A JSON Schema of an object. */
  inputSchema: Record<string, unknown>
}

export type ToolContent = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }

/** What a tool answered, in the shape of the Model Context Protocol. */
export interface ToolResult {
  content: ToolContent[]
  /** The tool itself failed, and says why in its text. */
  isError?: boolean
}

/** Who asks for a tool: a studio page, an outside agent, or the Assistant. */
export type Surface = 'renderer' | 'external' | 'chat'

/** Who is asking, and what they may use. Whoever says nothing gets the narrowest treatment. */
export interface CallContext {
  /** Default: a studio page. */
  surface?: Surface
  /** The folders that tools may read and write files in, as absolute paths; the first is the usual one. */
  roots?: readonly string[]
  /** The conversation whose own staged work and undo records the call sees. */
  conversation?: string | null
  /** Ends the tool's reads; the call still settles. */
  signal?: AbortSignal
}

export interface AgentStatus {
  running: boolean
  ready: boolean
  /** How many processes replaced one that died. */
  restarts: number
  lastError: string | null
}

/** The one door to the tools: a process of its own for each cluster, started when a call needs it. */
export interface AgentHost {
  /** Fails with one sentence that an operator can read. */
  callTool(host: string, name: string, args?: unknown, context?: CallContext): Promise<ToolResult>
  listTools(host: string): Promise<ToolDefinition[]>
  /** Answers whether the conversation had tools of its own, which are gone now. */
  endConversation(host: string, conversation: string): Promise<boolean>
  /** A process keeps the token that it was started with: to be called whenever a session changes or goes. */
  stop(host: string): void
  stopAll(): void
  status(host: string): AgentStatus
}

/** A running process as the agent host sees it. */
export interface AgentProcess {
  /** Fails when the process is gone, or when the message can't be copied. */
  post(message: object): void
  kill(): void
}

/** From the host to the agent process; each but "cancel" gets exactly one reply. */
export type AgentRequest =
  | { kind: 'list' }
  | { kind: 'call'; name: string; args?: unknown; conversation?: string }
  | { kind: 'forget'; conversation: string }

/** The first message that a process sends is "ready" or "fatal". */
export type AgentReply =
  | { kind: 'ready' }
  | { kind: 'fatal'; error: string }
  | { id: unknown; ok: true; tools?: ToolDefinition[]; result?: ToolResult; forgotten?: boolean }
  | { id: unknown; ok: false; error: string }

export interface AgentStart {
  /** The process's name in the system's list of processes. */
  name: string
  /** The module that the process runs. */
  entryPath: string
  /** All that the process gets to see of the environment; holds the token. */
  env: Record<string, string>
  /** The folder that it runs in and keeps its state in. */
  folder: string
  /** The cluster's address, and how it is reached. */
  origin: string
  fetch: typeof fetch
  onMessage(message: unknown): void
  onExit(code: number): void
}

export interface AgentHostOptions {
  /** The built agent process, `build/agent.js`. */
  entryPath: string
  userDataPath: string
  vault: { get(host: string): SessionRecord | null }
  fetch: typeof fetch
  log: Logger
  start?: (options: AgentStart) => AgentProcess
  platform?: NodeJS.Platform
  parentEnv?: NodeJS.ProcessEnv
  /** The folder that Windows lives in, as the system names it. */
  windowsDir?: string | null
  now?: () => number
  /** 0: a call may take for ever. */
  callTimeoutMs?: number
}
